// Makes the project look like a snapshot, by writing only the paths that differ.
import { join, posix } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { gitOk, splitZ } from '../../../git/index.ts';
import { flushFolder, inOrder } from '../../../save/index.ts';
import { skipPath } from '../../protected/index.ts';
import type { Repo } from '../snapshots/repo.ts';
import { inBatches } from '../snapshots/serial.ts';
import { infoOf } from '../snapshots/temp-index.ts';
import { checkoutForms, readBlobs } from './contents.ts';
import type { DiffEntry } from './diff.ts';
import { LINK, removeFile, safeJoin, writeEntry } from './files.ts';

const GITLINK = '160000';
const WRITE_BATCH = 16;

const folded = (path: string) => path.normalize('NFC').toLowerCase();

/**
 * The target's unchanged files that differ only in spelling from one to be deleted. On a disk that ignores case the
 * two are one file, which has to be written again under the target's name.
 */
async function twinsOf(repo: Repo, target: string, entries: DiffEntry[]): Promise<DiffEntry[]> {
  const deleted = new Set(entries.flatMap(({ status, path }) => (status === 'D' ? folded(path) : [])));
  if (deleted.size === 0) return [];
  const changed = new Set(entries.map(({ path }) => path));
  return splitZ(await gitOk(repo.ctx, ['ls-tree', '-r', '-z', target])).flatMap((record): DiffEntry[] => {
    const tab = record.indexOf('\t');
    const path = record.slice(tab + 1);
    if (!deleted.has(folded(path)) || changed.has(path) || skipPath(path)) return [];
    const [mode = '', , id = ''] = record.slice(0, tab).split(' ');
    return [{ status: 'M', path, oldMode: mode, newMode: mode, oldSha: id, newSha: id }];
  });
}

async function applyEntries(repo: Repo, entries: DiffEntry[], twins: DiffEntry[]): Promise<void> {
  const { real } = repo;
  for (const { path } of entries) safeJoin(real, path);
  const hasContent = ({ status, newMode }: DiffEntry) => status !== 'D' && newMode !== GITLINK;
  const ids = [...entries, ...twins].filter(hasContent).map(({ newSha }) => newSha);
  const blobs = await readBlobs(repo.ctx, ids);
  function write(entry: DiffEntry, content = blobs.get(entry.newSha)): Promise<void> {
    if (!content) return Promise.reject(new Error(tx('快照里没有 {path} 的内容', { path: entry.path })));
    return writeEntry(real, entry, content);
  }

  // A change of type replaces the file in one step, so only a submodule needs its place cleared.
  const removals = entries.filter(({ status, newMode }) => status === 'D' || (status === 'T' && newMode === GITLINK));
  for (const { path } of removals) await removeFile(real, path);
  const writes = entries.filter(hasContent);
  for (const twin of twins.filter(hasContent)) if (!(await infoOf(join(real, twin.path)))) writes.push(twin);

  const kindOf = ({ newMode, path }: DiffEntry) =>
    newMode === LINK ? 'links' : posix.basename(path) === '.gitattributes' ? 'attributes' : 'files';
  const { attributes = [], files = [], links = [] } = Object.groupBy(writes, kindOf);
  // The target's own attributes decide on line ends, not those that a turn brought.
  for (const entry of attributes) await write(entry);
  const forms = await checkoutForms(repo, [...attributes, ...files]);
  const converted = attributes.filter(({ path }) => forms.has(path));
  await inBatches([...converted, ...files], WRITE_BATCH, (entry) => write(entry, forms.get(entry.path)));
  for (const entry of links) await write(entry);

  const folders = new Set(entries.map(({ path }) => join(real, posix.dirname(path))));
  await inBatches([...folders], WRITE_BATCH, async (folder) => flushFolder(folder));
}

/**
 * Carries out the entries of a diff that leads to `target`. All paths are checked and all contents read before the
 * first change; after a later failure, what was done stays.
 */
export async function applySnapshot(repo: Repo, target: string, entries: DiffEntry[]): Promise<void> {
  const twins = await twinsOf(repo, target, entries);
  await inOrder([repo.real], () => applyEntries(repo, entries, twins));
}
