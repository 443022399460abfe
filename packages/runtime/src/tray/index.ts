import type { MenuItem, Tray } from '../types.ts';

export interface TrayOptions {
  /** PNG files by scale. */
  images: { scale: number; png: Uint8Array }[];
  /** On macOS: tinted by the system. */
  template?: boolean;
  tooltip: string;
  menu: MenuItem[];
  click?: () => void;
}

export const createTray = (_options: TrayOptions): Tray | null => {
  throw new Error('Not built yet.');
};
