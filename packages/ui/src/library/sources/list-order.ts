import type { SetMeta } from '@lumivane/core/formats';
import { getLang } from '@lumivane/core/i18n';
import type { SetEntry, SourceEntry } from '@lumivane/core/library';
import { preference } from '../../kit/preferences/index.ts';

/** The user's own order, by name, or the latest added first. */
export type SourceSort = 'custom' | 'name' | 'added';
const SORTS: readonly unknown[] = ['custom', 'name', 'added'] satisfies SourceSort[];

export const sourceSort = preference<SourceSort>('source-sort', 'custom', (stored) =>
  SORTS.includes(stored) ? (stored as SourceSort) : undefined,
);

type Compare = (a: SourceEntry, b: SourceEntry) => number;

/** Sources that the user's order doesn't name follow as they were added. */
function inOwnOrder({ sourceOrder = [], sourceAdded = {} }: SetMeta): Compare {
  const place = new Map(sourceOrder.map((name, at) => [name, at]));
  const placeOf = ({ name }: SourceEntry) => place.get(name) ?? place.size;
  const added = ({ name }: SourceEntry) => sourceAdded[name] ?? '';
  return (a, b) => placeOf(a) - placeOf(b) || (added(a) < added(b) ? -1 : added(a) > added(b) ? 1 : 0);
}

/** The set's sources as the sidebar lists them, whatever folders they are in. */
export function orderedSources({ sources, meta }: Pick<SetEntry, 'sources' | 'meta'>, by: SourceSort): SourceEntry[] {
  const { compare } = new Intl.Collator(getLang(), { numeric: true });
  const byName = sources.toSorted((a, b) => compare(a.name, b.name));
  if (by === 'name') return byName;
  if (by === 'custom') return byName.sort(inOwnOrder(meta));
  return byName.sort(inOwnOrder({ ...meta, sourceOrder: [] })).reverse();
}

export type SidebarRow =
  | { kind: 'folder'; folder: string; name: string; depth: number; count: number }
  | { kind: 'source'; source: SourceEntry; depth: number };

/** The lines of the sidebar: of each folder first the folders in it, then its sources. */
export function sidebarRows(
  sources: readonly SourceEntry[],
  folders: readonly string[],
  closed: ReadonlySet<string>,
): SidebarRow[] {
  const { compare } = new Intl.Collator(getLang(), { numeric: true });
  const rows: SidebarRow[] = [];
  const list = (parent: string, depth: number) => {
    const prefix = parent && `${parent}/`;
    const inner = folders.filter((folder) => folder.startsWith(prefix) && !folder.slice(prefix.length).includes('/'));
    for (const folder of inner.toSorted(compare)) {
      const count = sources.filter((source) => `${source.folder ?? ''}/`.startsWith(`${folder}/`)).length;
      rows.push({ kind: 'folder', folder, name: folder.slice(prefix.length), depth, count });
      if (!closed.has(folder)) list(folder, depth + 1);
    }
    for (const source of sources) if ((source.folder ?? '') === parent) rows.push({ kind: 'source', source, depth });
  };
  list('', 0);
  return rows;
}
