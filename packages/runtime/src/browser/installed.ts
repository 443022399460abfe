import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { giveToSystem } from './app-record.ts';
import { isHeld } from './profile-lock.ts';

/** What Wayland's desktops call the windows: after the installed application, or the helper, which has the same id. */
export const windowClass = 'chrome-aabdapliogpleahcljnnbhkioifjjnic-Default';

/**
 * Tells how far the application's installation in a profile has come. Only once it is `kept` can the browser's own menu not
 * undo it, which would close all windows at once, over the words in them.
 */
export const installedNote = (profile: string): string => join(profile, 'installed');

export const isInstalled = (profile: string, wanted: 'new' | 'kept'): boolean =>
  existsSync(installedNote(profile)) && readFileSync(installedNote(profile), 'utf8') === wanted;

const isInUse = (profile: string): boolean =>
  process.platform === 'win32' ? existsSync(join(profile, 'lockfile')) : isHeld(profile);

/** Completes a new installation before the browser starts, however it has ended last time. */
export function keepInstalled(profile: string): void {
  try {
    if (!isInstalled(profile, 'new') || isInUse(profile)) return;
    giveToSystem(profile);
    writeFileSync(installedNote(profile), 'kept');
  } catch (error) {
    console.error(`Windows keep their title bars: ${(error as Error).message}`);
  }
}
