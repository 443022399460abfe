import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import type { RemovedFile } from '@lumivane/core/channels';
import { CONFLICTS, SYNC_TRASH, syncTrashAge } from '@lumivane/core/sync';
import { fromDiskPath } from '../disk-names/index.ts';

const TRASH_KEPT = 30 * 86_400_000;

export async function countConflicts(root: string): Promise<number> {
  const found = await readdir(join(root, CONFLICTS), { recursive: true, withFileTypes: true }).catch(() => []);
  return found.filter((entry) => entry.isFile() && entry.name !== '.DS_Store').length;
}

/** What runs have deleted or replaced, but for what nobody has written. */
export async function removedFiles(root: string): Promise<RemovedFile[]> {
  const trash = join(root, SYNC_TRASH);
  const found = await readdir(trash, { recursive: true, withFileTypes: true }).catch(() => []);
  const removed = found.flatMap((entry): RemovedFile[] => {
    const [run = '', ...names] = relative(trash, join(entry.parentPath, entry.name)).split(sep);
    if (!entry.isFile() || names.length === 0 || names[0]!.startsWith('.')) return [];
    const place = names.join('/');
    const path = fromDiskPath(place);
    const time = Date.now() - syncTrashAge(run, Date.now());
    return [{ path, kept: `${SYNC_TRASH}/${run}/${path}`, time, isGone: !existsSync(join(root, place)) }];
  });
  return removed.sort((a, b) => b.time - a.time);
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
