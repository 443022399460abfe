import type { SetMeta } from '../formats/index.ts';
import { copiesAmong, type FileCopy } from './copies.ts';
import { baseName, joinPath } from './paths.ts';
import { listWell } from './reading.ts';
import { sourceKindOf } from './source-kinds.ts';
import type { SetEntry, SourceEntry, VaultFS } from './types.ts';

const DEEPEST = 8;

type Compare = (a: string, b: string) => number;

/** The first order of all takes a while to load, so none is made before there is something to compare. */
function chineseOrder(options?: Intl.CollatorOptions): Compare {
  let order: Intl.Collator | undefined;
  return (a, b) => {
    order ??= new Intl.Collator('zh', options);
    return order.compare(a, b);
  };
}

const byName = chineseOrder();
const byFolder = chineseOrder({ numeric: true });

export const sortedSources = (sources: readonly SourceEntry[]): SourceEntry[] =>
  sources.toSorted((a, b) => byName(a.name, b.name));

export const sortedFolders = (folders: Iterable<string>): string[] => [...new Set(folders)].sort(byFolder);

/** The entry of a file below the set's `sources`; undefined for a name of no source kind. */
export function sourceAt(set: string, path: string): SourceEntry | undefined {
  const name = baseName(path);
  const kind = sourceKindOf(name);
  if (!kind) return undefined;
  const folder = path.split('/').slice(1, -1).join('/');
  return { set, path, name, kind, ...(folder && { folder }) };
}

/** What lies below the set's `sources`, with the folders that the set file names. */
export async function scanSources(
  fs: Pick<VaultFS, 'list'>,
  set: string,
  meta: Pick<SetMeta, 'sourceFolders'>,
): Promise<Pick<SetEntry, 'sources' | 'folders' | 'copies'>> {
  const sources: SourceEntry[] = [];
  const copies: FileCopy[] = [];
  const folders = [...(meta.sourceFolders ?? [])];
  const walk = async (folder: string, depth: number): Promise<void> => {
    const inner: string[] = [];
    const entries = await listWell(fs, joinPath(set, 'sources', folder));
    const files = entries.filter(({ dir }) => !dir).map(({ name }) => name);
    copies.push(...copiesAmong(joinPath(set, 'sources', folder), files));
    for (const { name, dir } of entries) {
      if (name.startsWith('.')) continue;
      const path = joinPath(folder, name);
      const source = dir ? undefined : sourceAt(set, joinPath('sources', path));
      if (source) sources.push(source);
      if (dir && depth < DEEPEST) inner.push(path);
    }
    folders.push(...inner);
    await Promise.all(inner.map((path) => walk(path, depth + 1)));
  };
  await walk('', 0);
  return { sources: sortedSources(sources), folders: sortedFolders(folders), copies };
}
