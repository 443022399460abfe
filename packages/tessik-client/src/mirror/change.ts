import type { TableName } from '@lumivane/core/music';

/** Which bars of a track a change touches. Notes may sound beyond them. */
export interface TrackMark {
  /** The whole track. */
  all: boolean;
  lo: number;
  hi: number;
}

export interface MirrorChange {
  tables: Set<TableName>;
  /** Table, slash, id. */
  rows: Set<string>;
  tracks: Map<string, TrackMark>;
  /** Everything was loaded anew. */
  reset: boolean;
  byAgent: boolean;
}

export const rowKey = (table: string, id: string): string => `${table}/${id}`;

export const newChange = ({ reset = false, byAgent = false } = {}): MirrorChange => ({
  tables: new Set(),
  rows: new Set(),
  tracks: new Map(),
  reset,
  byAgent,
});

export function markTrack(change: MirrorChange, track: unknown, bars?: readonly [number, number]): void {
  if (typeof track !== 'string') return;
  let mark = change.tracks.get(track);
  if (!mark) {
    mark = { all: false, lo: Number.POSITIVE_INFINITY, hi: Number.NEGATIVE_INFINITY };
    change.tracks.set(track, mark);
  }
  if (!bars) mark.all = true;
  else {
    mark.lo = Math.min(mark.lo, bars[0]);
    mark.hi = Math.max(mark.hi, bars[1]);
  }
}
