import { rm, stat } from 'node:fs/promises';
import { join } from 'node:path';

const TEMPORARY = /^\.(.+)\.(\d+)\.[0-9a-z]+\.partial$/s;
const MINUTE = 60_000;

async function removeLeftover(path: string, target: string): Promise<void> {
  const [own, other] = await Promise.all([stat(path), stat(target).catch(() => null)]);
  // Another computer may be writing it at this moment.
  if (Date.now() - own.mtimeMs < MINUTE) return;
  const later = other ? other.mtimeMs - own.mtimeMs : -1;
  const holdsWhatTargetLost = other && other.size < own.size && later >= 0 && later < MINUTE;
  if (!holdsWhatTargetLost) await rm(path);
}

/** Removes those of a folder's files that a killed run left behind while it saved. Never fails. */
export async function removeLeftovers(folder: string, names: readonly string[]): Promise<void> {
  for (const name of names) {
    const [, target, pid] = TEMPORARY.exec(name) ?? [];
    if (target && Number(pid) !== process.pid)
      await removeLeftover(join(folder, name), join(folder, target)).catch(() => {});
  }
}
