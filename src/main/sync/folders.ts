import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { CONFLICTS, SYNC_TRASH, syncTrashAge } from '@lumivane/core/sync';

const TRASH_KEPT = 30 * 86_400_000;

export async function countConflicts(root: string): Promise<number> {
  const found = await readdir(join(root, CONFLICTS), { recursive: true, withFileTypes: true }).catch(() => []);
  return found.filter((entry) => entry.isFile() && entry.name !== '.DS_Store').length;
}

/**
 * Never fails. After a month without a run the clock may have jumped ahead, as at a start without network, and is often
 * right again by the next one: until then all stays.
 */
export async function pruneSyncTrash(root: string, lastRun = 0): Promise<void> {
  if (Date.now() - lastRun > TRASH_KEPT) return;
  const trash = join(root, SYNC_TRASH);
  for (const name of await readdir(trash).catch(() => []))
    if (syncTrashAge(name, Date.now()) > TRASH_KEPT) await rm(join(trash, name), { recursive: true }).catch(() => {});
}
