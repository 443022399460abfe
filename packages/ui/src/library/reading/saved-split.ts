import type { SplitLayout, SplitPane } from './split-store.ts';

/** What is remembered of a set's panes. */
export interface SavedSplit {
  on: boolean;
  layout: SplitLayout;
  panes: SplitPane[];
  /** Id of the focused pane. */
  focus: string;
  /** Where the dividers stand, as fractions of the width and height. */
  x: number;
  y: number;
}

const LEAST = 0.15;

/** A divider's place, in the middle when it is none; no pane gets too small to be read. */
export const dividerAt = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(1 - LEAST, Math.max(LEAST, value)) : 0.5;

const record = (value: unknown): Record<string, unknown> | undefined =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : undefined;

function mended(value: unknown): SavedSplit | undefined {
  const stored = record(value);
  if (!stored) return undefined;
  const panes = Array.isArray(stored.panes) ? stored.panes : [];
  return {
    on: stored.on === true,
    layout: stored.layout === 'rows' || stored.layout === 'grid' ? stored.layout : 'cols',
    panes: panes.map((pane, index) => {
      const { id, source } = record(pane) ?? {};
      return {
        id: typeof id === 'string' ? id : `p${index}`,
        source: typeof source === 'string' ? source : null,
      };
    }),
    focus: typeof stored.focus === 'string' ? stored.focus : '',
    x: dividerAt(stored.x),
    y: dividerAt(stored.y),
  };
}

/** The panes of every set, with bad fields mended. */
export function checkSaved(stored: unknown): Record<string, SavedSplit> | undefined {
  const sets = record(stored);
  if (!sets) return undefined;
  return Object.fromEntries(
    Object.entries(sets).flatMap(([set, value]) => {
      const split = mended(value);
      return split ? [[set, split]] : [];
    }),
  );
}

/** The panes with the sources that the set still has, each shown once. */
export function restoredPanes(panes: readonly SplitPane[], sources: readonly string[]): SplitPane[] {
  const left = new Set(sources);
  return panes.map(({ id, source }) => ({ id, source: source !== null && left.delete(source) ? source : null }));
}
