import { existsSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { giveToSystem } from './app-record.ts';

/**
 * Tells how far the application's installation in a profile has come. Only once it is `kept` can the browser's own menu not
 * undo it, which would close all windows at once, over the words in them.
 */
export const installedNote = (profile: string): string => join(profile, 'installed');

export const isInstalled = (profile: string, wanted: 'new' | 'kept'): boolean =>
  existsSync(installedNote(profile)) && readFileSync(installedNote(profile), 'utf8') === wanted;

/** The browser of an application that was killed may still write for a moment. */
function isInUse(profile: string): boolean {
  if (process.platform === 'win32') return existsSync(join(profile, 'lockfile'));
  try {
    const [pid] = /\d+$/.exec(readlinkSync(join(profile, 'SingletonLock'))) ?? [];
    // After a power cut the number may be another program's.
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(profile);
  } catch {
    return false;
  }
}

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
