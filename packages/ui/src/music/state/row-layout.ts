import { create } from 'zustand';
import { useArrangeView } from './arrange-view.ts';
import { useAutomationLanes } from './automation-lanes.ts';
import { BUS_ROW, isFolderTab, ownerOfRow } from './folder-rows.ts';

/** Where the arrangement's rows lie: a row for each track, folder tab or automated bus, with its open automation lanes below it. */
export interface RowLayout {
  /** Track ids and folder tabs, from top to bottom, and then the buses that show lanes. */
  order: readonly string[];
  n: number;
  rowH: number;
  laneH: number;
  open: Readonly<Record<string, readonly string[]>>;
  /** The top of each row, then the height of all. */
  tops: readonly number[];
}

const NO_LANES: readonly string[] = [];

export const lanesOfRow = ({ open }: Pick<RowLayout, 'open'>, row: string): readonly string[] =>
  isFolderTab(row) ? NO_LANES : (open[ownerOfRow(row)] ?? NO_LANES);

export function layoutRows(order: readonly string[], rowH: number, open: RowLayout['open'], laneH: number): RowLayout {
  const tops = [0];
  for (const row of order) tops.push(tops[tops.length - 1] + rowH + lanesOfRow({ open }, row).length * laneH);
  return { order, n: order.length, rowH, laneH, open, tops };
}

/** The top of a row; that of the one after the last is the height of all. */
export const rowTop = ({ tops }: RowLayout, index: number): number => tops[index];
export const rowHeight = ({ tops }: RowLayout, index: number): number => tops[index + 1] - tops[index];

/** Below 0 above the first row, and the number of rows below the last. */
export function rowIndexAt({ tops, n }: RowLayout, y: number): number {
  if (y < 0) return -1;
  if (y >= tops[n]) return n;
  let low = 0;
  let high = n - 1;
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (tops[middle] <= y) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** The lane is -1 on the track's own strip. */
export function rowAndLaneAt(layout: RowLayout, y: number): { row: number; lane: number } | null {
  const row = rowIndexAt(layout, y);
  if (row < 0 || row >= layout.n) return null;
  const below = y - rowTop(layout, row) - layout.rowH;
  return { row, lane: below < 0 ? -1 : Math.floor(below / layout.laneH) };
}

/** The rows that reach into a band; `last` is -1 when there are none. */
export function visibleRows(layout: RowLayout, top: number, bottom: number): { first: number; last: number } {
  if (layout.n === 0) return { first: 0, last: -1 };
  const first = Math.max(0, Math.min(layout.n - 1, rowIndexAt(layout, top)));
  const last = Math.max(0, Math.min(layout.n - 1, rowIndexAt(layout, Math.max(top, bottom - 0.01))));
  return { first, last };
}

let tracks: readonly string[] = [];
let buses: readonly string[] = [];

const build = () => {
  const { open, laneH } = useAutomationLanes.getState();
  const shown = buses.filter((id) => (open[id] ?? NO_LANES).length > 0).map((id) => BUS_ROW + id);
  return layoutRows([...tracks, ...shown], useArrangeView.getState().rowH, open, laneH);
};

/** The layout of the open song's rows. Lanes, heads and automation bands all read this one. */
export const useRowLayout = create<RowLayout>()(build);

const same = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && one.every((row, index) => row === other[index]);

const rebuild = () => useRowLayout.setState(build(), true);

/** Follows the tracks and folders of the song, and its buses. */
export function setRowOrder(order: readonly string[], strips: readonly string[]): void {
  if (same(order, tracks) && same(strips, buses)) return;
  tracks = order;
  buses = strips;
  rebuild();
}

useArrangeView.subscribe((view, before) => {
  if (view.rowH !== before.rowH) rebuild();
});
useAutomationLanes.subscribe((lanes, before) => {
  if (lanes.ver !== before.ver || lanes.laneH !== before.laneH) rebuild();
});
