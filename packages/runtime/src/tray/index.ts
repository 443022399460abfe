import { hasDisplay } from '../browser/index.ts';
import type { MenuItem, Tray } from '../types.ts';
import { macScript, runTrayProgram, windowsScript } from './program.ts';
import type { TrayHost } from './status-item.ts';

export interface TrayOptions {
  /** PNG files by scale. */
  images: { scale: number; png: Uint8Array }[];
  /** On macOS: tinted by the system. */
  template?: boolean;
  tooltip: string;
  menu: MenuItem[];
  click?: () => void;
}

let host: TrayHost | null = null;

/** Looks for a place for icons on a Linux desktop, before anybody needs one. */
export async function prepareTray(): Promise<void> {
  if (process.platform !== 'linux' || !hasDisplay()) return;
  const { findTrayHost } = await import('./status-item.ts');
  host = await findTrayHost();
}

/** An icon among the system's own, with a menu; null where the desktop shows none. */
export function createTray(options: TrayOptions): Tray | null {
  if (!hasDisplay()) return null;
  if (process.platform === 'darwin') return runTrayProgram('osascript', ['-l', 'JavaScript', '-e', macScript], options);
  if (process.platform === 'win32')
    return runTrayProgram('powershell', ['-NoProfile', '-STA', '-Command', windowsScript], options);
  return host?.(options) ?? null;
}
