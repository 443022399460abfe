import { spawnSync } from 'node:child_process';
import { readFileSync, readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';

/** Who has a profile, by the browser's own lock; undefined when nobody has it. */
function holderOf(profile: string): { host: string; pid: string } | undefined {
  try {
    const [, host = '', pid = ''] = /^(.*)-(\d+)$/.exec(readlinkSync(join(profile, 'SingletonLock'))) ?? [];
    return { host, pid };
  } catch {
    return undefined;
  }
}

/** The browser of an application that was killed may still write for a moment. */
export function isHeld(profile: string): boolean {
  try {
    // After a power cut the number may be another program's.
    return readFileSync(`/proc/${holderOf(profile)?.pid}/cmdline`, 'utf8').includes(profile);
  } catch {
    return false;
  }
}

/** On a disk that other computers may use as well, this lists nothing below its heading. */
const isOnOwnDisk = (folder: string) =>
  (spawnSync('df', ['-l', folder], { encoding: 'utf8', timeout: 3000 }).stdout ?? '').trim().includes('\n');

/**
 * The browser refuses a profile that another computer has locked. After a crash it takes this one for another, once that
 * has a new name, and so it does with a folder that came from an old computer.
 */
export function dropForeignLock(profile: string): void {
  const holder = holderOf(profile);
  if (!holder || holder.host === hostname() || isHeld(profile) || !isOnOwnDisk(profile)) return;
  rmSync(join(profile, 'SingletonLock'), { force: true });
}
