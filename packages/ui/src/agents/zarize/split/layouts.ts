/*
 * Defines the split layouts as data: each has a pane count and a tree that says how those panes
 * nest. Ids from outside, such as stored ones, go through `isLayoutId` before they index the
 * table.
 */
import { tx } from '@lumivane/core/i18n';
import { Columns2, Columns3, Grid2x2, LayoutPanelLeft, Rows2, Square } from 'lucide-react';
import type { Icon } from '../../../frame/app/index.ts';

/** A pane's index, or parts that stand side by side (`row`) or one above the other. */
export type SplitNode = number | { direction: 'row' | 'column'; parts: SplitNode[] };

interface SplitLayout {
  label: () => string;
  icon: Icon;
  /**
   * Must equal the number of leaves in `tree`, whose indexes run from 0 to `panes - 1`; the store
   * makes and checks its pane list by this count.
   */
  panes: number;
  tree: SplitNode;
}

const row = (...parts: SplitNode[]): SplitNode => ({ direction: 'row', parts });
const column = (...parts: SplitNode[]): SplitNode => ({ direction: 'column', parts });

/**
 * `grid` is two columns, (0, 2) and (1, 3), so its panes read 0 1 above 2 3. `satisfies` checks
 * the entries yet keeps the literal keys for `LayoutId`.
 */
export const LAYOUTS = {
  one: { label: () => tx('不分屏'), icon: Square, panes: 1, tree: 0 },
  columns: { label: () => tx('左右两个'), icon: Columns2, panes: 2, tree: row(0, 1) },
  rows: { label: () => tx('上下两个'), icon: Rows2, panes: 2, tree: column(0, 1) },
  three: { label: () => tx('并排三个'), icon: Columns3, panes: 3, tree: row(0, 1, 2) },
  main: { label: () => tx('一大两小'), icon: LayoutPanelLeft, panes: 3, tree: row(0, column(1, 2)) },
  grid: { label: () => tx('四宫格'), icon: Grid2x2, panes: 4, tree: row(column(0, 2), column(1, 3)) },
} satisfies Record<string, SplitLayout>;

export type LayoutId = keyof typeof LAYOUTS;

/**
 * `Object.hasOwn` rejects inherited names such as `toString`, which `in` would accept.
 */
export const isLayoutId = (id: unknown): id is LayoutId => typeof id === 'string' && Object.hasOwn(LAYOUTS, id);

/** In a narrower chat area only the focused chat shows. */
export const MIN_SPLIT_WIDTH = 760;
