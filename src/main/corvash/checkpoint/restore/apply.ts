// Makes the project look like a snapshot, by writing only the paths that differ.
import { join, posix } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { flushFolder, inOrder } from '../../../save/index.ts';
import type { Repo } from '../snapshots/repo.ts';
import { inBatches } from '../snapshots/serial.ts';
import { infoOf, LSTAT_BATCH } from '../snapshots/temp-index.ts';
import { readBlobs } from './contents.ts';
import type { DiffEntry } from './diff.ts';
import { checkUnchanged, LINK, removeFile, safeJoin, writeEntry } from './files.ts';

const GITLINK = '160000';
const WRITE_BATCH = 16;

async function applyEntries(repo: Repo, entries: DiffEntry[]): Promise<void> {
  const { real } = repo;
  for (const { path } of entries) safeJoin(real, path);
  const hasContent = ({ status, newMode }: DiffEntry) => status !== 'D' && newMode !== GITLINK;
  const ids = entries.filter(hasContent).map(({ newSha }) => newSha);
  const blobs = await readBlobs(repo.ctx, ids);
  function write(entry: DiffEntry): Promise<void> {
    const content = blobs.get(entry.newSha);
    if (!content) return Promise.reject(new Error(tx('快照里没有 {path} 的内容', { path: entry.path })));
    return writeEntry(real, entry, content);
  }

  // A change of type replaces the file in one step, so only a submodule needs its place cleared.
  const removals = entries.filter(({ status, newMode }) => status === 'D' || (status === 'T' && newMode === GITLINK));
  for (const entry of removals) {
    await checkUnchanged(join(real, entry.path), entry);
    await removeFile(real, entry.path);
  }
  // A file that stands where the snapshot knew of none has no backup: it was skipped under another spelling, for one.
  const isTaken = await inBatches(entries, LSTAT_BATCH, async ({ status, path }) => {
    const info = status === 'A' && (await infoOf(join(real, path)));
    return info && (info.isFile() || info.isSymbolicLink());
  });
  const writes = entries.filter((entry, at) => hasContent(entry) && !isTaken[at]);

  const { files = [], links = [] } = Object.groupBy(writes, ({ newMode }) => (newMode === LINK ? 'links' : 'files'));
  await inBatches(files, WRITE_BATCH, write);
  for (const entry of links) await write(entry);

  const folders = new Set(entries.map(({ path }) => join(real, posix.dirname(path))));
  await inBatches([...folders], WRITE_BATCH, async (folder) => flushFolder(folder));
}

/**
 * Carries out the entries of a diff from the current files. All paths are checked and all contents read before the
 * first change; after a later failure, what was done stays.
 */
export const applySnapshot = (repo: Repo, entries: DiffEntry[]): Promise<void> =>
  inOrder([repo.real], () => applyEntries(repo, entries));
