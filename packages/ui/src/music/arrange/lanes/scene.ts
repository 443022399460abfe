import type { TimelineView } from '@lumivane/core/music';
import type { CanvasPalette } from '../../canvas/index.ts';
import type { DropTarget, RowLayout } from '../../state/index.ts';
import type { ArrangeModel } from './model.ts';

/** Where a gesture would lead. */
export interface Ghost {
  row: number;
  a: number;
  b: number;
  kind: 'erase' | 'new' | 'bad' | 'move';
}

/** Bars that an agent has just changed. */
export interface Flash {
  trackId: string;
  lo: number;
  hi: number;
  t0: number;
}

const COUNTERS = ['rows', 'clips', 'blocks', 'thumbs', 'stretched', 'rasters', 'direct', 'notes', 'waves'] as const;
export type PaintStats = Record<(typeof COUNTERS)[number], number>;
export const newStats = (): PaintStats => Object.fromEntries(COUNTERS.map((counter) => [counter, 0])) as PaintStats;

/** All that the layers of the lanes draw from. */
export interface Scene {
  v: TimelineView;
  dpr: number;
  rowH: number;
  scrollY: number;
  height: number;
  layout: RowLayout;
  model: ArrangeModel;
  pal: CanvasPalette;
  selTrack: string | null;
  selClips: ReadonlySet<string>;
  flashes: Flash[];
  ghosts: readonly Ghost[];
  /** Where the scissors would cut. */
  cut: { row: number; tick: number } | null;
  dropTarget: DropTarget | null;
  zooming: boolean;
  /** The clips don't show what they hold yet. */
  bare: boolean;
  /** Of the last paint of the clips. */
  stats: PaintStats;
}

export const xOf = ({ pxPerTick, originTick }: TimelineView, tick: number): number => (tick - originTick) * pxPerTick;
export const tickAtX = ({ pxPerTick, originTick }: TimelineView, x: number): number => originTick + x / pxPerTick;

/** A clip's block within its row. */
export const BLOCK_TOP = 2;
export const BLOCK_GAP = 3;
