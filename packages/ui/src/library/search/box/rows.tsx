/*
 * Turns what a search finds into rows of one shape. `namedRows` goes through the vault's sets and
 * sources by name, `hitRows` converts the hits of an answer, and `exactFirst` orders the two put
 * together. Each row brings its own `open`, so the list needn't know what kind of thing it shows.
 */
import { tx } from '@lumivane/core/i18n';
import { baseName, foldName, sourceKindOf, type Vault } from '@lumivane/core/library';
import type { SemHit } from '@lumivane/core/semantic';
import { isInName } from '@lumivane/core/text';
import { Library, StickyNote } from 'lucide-react';
import type { ReactNode } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { KindIcon, sourceName } from '../../sources/index.ts';
import { dotted, hitDisplay, openHit, passageText, showSet } from '../hits.ts';

export interface ResultRow {
  id: string;
  set: string;
  icon: ReactNode;
  title: string;
  text?: string;
  where: string;
  open(): void;
}

const MOST_NAMES = 4;

/** Sets and sources by their names, which also finds those that have no text. */
export function namedRows(vault: Vault, query: string, only: string | undefined): ResultRow[] {
  const words = query.split(/\s+/);
  const fits = (name: string) => words.every((word) => isInName(word, name));
  const rows: ResultRow[] = [];
  // Splitting an empty query still gives one empty word, so it is turned away before any name is
  // tried.
  if (!query) return rows;
  for (const { id, meta, sources } of vault.sets.values()) {
    if (only !== undefined && id !== only) continue;
    // When the search is limited to one set, that set is no result itself; only its sources are.
    if (only === undefined && fits(meta.name))
      rows.push({
        id,
        set: id,
        icon: <Library size={15} aria-hidden />,
        title: meta.name,
        where: tx('集合'),
        open: () => showSet(id),
      });
    for (const source of sources.filter(({ name }) => fits(name))) {
      const open = () => {
        showSet(id);
        useAppStore.getState().openSource(source.path);
      };
      rows.push({
        id: `${id}/${source.path}`,
        set: id,
        icon: <KindIcon kind={source.kind} />,
        title: sourceName(source),
        where: dotted(meta.name, source.folder),
        open,
      });
    }
  }
  // All matches are sorted before the cut, so the 4 that stay have the shortest titles, of which
  // the query makes up the largest part.
  return rows.sort((a, b) => a.title.length - b.title.length).slice(0, MOST_NAMES);
}

/** Whatever is called just as it was typed comes first, that of the open set before others. */
export function exactFirst(rows: ResultRow[], query: string, open: string | null): ResultRow[] {
  const name = foldName(query);
  // 0 is an exact name in the open set, 1 an exact name elsewhere, 2 the rest. The sort is stable,
  // so rows of equal rank keep the order they came in.
  const rank = ({ title, set }: ResultRow) => (foldName(title) !== name ? 2 : Number(set !== open));
  return rows.toSorted((a, b) => rank(a) - rank(b));
}

export function hitRows(hits: SemHit[], words: RegExp | null): ResultRow[] {
  return hits.flatMap((hit) => {
    const { title, text, where, exists } = hitDisplay(hit);
    if (!exists) return [];
    const kind = sourceKindOf(baseName(hit.item.source ?? ''));
    // Without a title the passage takes its place, and the row then has no `text`, so nothing is
    // shown twice.
    const passage = passageText(hit.item.preview, hit.item.source) || text;
    return {
      id: hit.id,
      set: hit.item.set,
      icon: kind ? <KindIcon kind={kind} /> : <StickyNote size={15} aria-hidden />,
      title: title || passage,
      ...(title && passage !== title && { text: passage }),
      where,
      open: () => openHit(hit, words),
    };
  });
}
