import { create } from 'zustand';
import { useArrangeView } from './arrange-view.ts';
import { useAutomationLanes } from './automation-lanes.ts';
import { isFolderTab } from './folder-rows.ts';

/** Where the arrangement's rows lie: a row for each track or folder tab, with its open automation lanes below it. */
export interface RowLayout {
  /** Track ids and folder tabs, from top to bottom. */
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
  isFolderTab(row) ? NO_LANES : (open[row] ?? NO_LANES);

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

const build = (order: readonly string[]) => {
  const { open, laneH } = useAutomationLanes.getState();
  return layoutRows(order, useArrangeView.getState().rowH, open, laneH);
};

/** The layout of the open song's rows. Lanes, heads and automation bands all read this one. */
export const useRowLayout = create<RowLayout>()(() => build([]));

/** Follows the tracks and folders of the song. */
export function setRowOrder(order: readonly string[]): void {
  const now = useRowLayout.getState().order;
  if (order.length === now.length && order.every((row, index) => row === now[index])) return;
  useRowLayout.setState(build(order), true);
}

const rebuild = () => useRowLayout.setState(build(useRowLayout.getState().order), true);
useArrangeView.subscribe((view, before) => {
  if (view.rowH !== before.rowH) rebuild();
});
useAutomationLanes.subscribe((lanes, before) => {
  if (lanes.ver !== before.ver || lanes.laneH !== before.laneH) rebuild();
});
