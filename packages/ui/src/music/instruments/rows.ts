import { tx } from '@lumivane/core/i18n';
import type { InstrumentBrowser, Spot } from './browser.ts';

export type LibraryRow = Spot & { kind: 'pack' | 'wait' | 'inst'; h: number };

export interface LibraryRows {
  rows: readonly LibraryRow[];
  /** Of every row, and where the last one ends. */
  tops: readonly number[];
  height: number;
}

const HEIGHTS = { pack: 44, wait: 34, inst: 30 };

export const rowKey = ({ pack, entry, kind }: Spot & { kind?: LibraryRow['kind'] }): string => {
  if (kind === 'wait') return `${pack}@wait`;
  return entry === undefined ? pack : `${pack}#${entry}`;
};

/** The engine names the sounds that it brings along in Chinese or English only. */
export const packTitle = ({ id, name }: { id: string; name: string }): string =>
  id === 'builtin' ? tx('内置音色⟨一组⟩') : name;

/** The list as it shows: packs, and under them what a search found there or, when opened, all they hold. */
export function flattenLibraryRows({
  order,
  entries,
  expanded,
  found,
  waiting,
}: Pick<InstrumentBrowser, 'order' | 'entries' | 'expanded' | 'found' | 'waiting'>): LibraryRows {
  const rows = order.flatMap((pack): LibraryRow[] => {
    const all = entries[pack] ?? [];
    const hits = found?.[pack] ?? [];
    const opened = expanded.has(pack) ? all : [];
    const shown = hits.length > 0 ? hits : opened;
    const inside =
      all.length > 1 ? shown.map((entry) => ({ kind: 'inst' as const, pack, entry, h: HEIGHTS.inst })) : [];
    const wait = waiting.has(pack) ? [{ kind: 'wait' as const, pack, h: HEIGHTS.wait }] : [];
    return [{ kind: 'pack', pack, h: HEIGHTS.pack }, ...wait, ...inside];
  });
  const tops = [0];
  for (const { h } of rows) tops.push(tops[tops.length - 1] + h);
  return { rows, tops, height: tops[tops.length - 1] };
}

/** The rows between two heights, with a few more on both sides. */
export function visibleRange({ rows, tops }: LibraryRows, top: number, bottom: number): [from: number, to: number] {
  const MORE = 6;
  const at = (y: number) => {
    let low = 0;
    let high = rows.length;
    while (low < high) {
      const middle = (low + high + 1) >> 1;
      if (tops[middle] <= y) low = middle;
      else high = middle - 1;
    }
    return low;
  };
  return [Math.max(0, at(top) - MORE), Math.min(rows.length, at(bottom) + 1 + MORE)];
}
