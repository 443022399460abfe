import { hasDisplay } from '../browser/index.ts';
import { powershellPath } from '../system-programs/index.ts';
import type { MenuItem, Tray } from '../types.ts';
import { macScript, runTrayProgram, windowsScript } from './program.ts';

export interface TrayOptions {
  /** PNG files by scale. */
  images: { scale: number; png: Uint8Array }[];
  /** On macOS: tinted by the system. */
  template?: boolean;
  tooltip: string;
  menu: MenuItem[];
  click?: () => void;
}

/** An icon among the system's own, with a menu; null where the desktop shows none, or not yet. */
export async function createTray(options: TrayOptions): Promise<Tray | null> {
  if (!hasDisplay()) return null;
  if (process.platform === 'darwin') return runTrayProgram('osascript', ['-l', 'JavaScript', '-e', macScript], options);
  if (process.platform === 'win32')
    return runTrayProgram(
      powershellPath(),
      ['-NoProfile', '-InputFormat', 'None', '-STA', '-Command', windowsScript],
      options,
    );
  const { showStatusItem } = await import('./status-item.ts');
  return showStatusItem(options);
}
