import type { NoteColumns } from '../../roll/columns.ts';
import { indicesOf, lowerBound } from '../../roll/columns.ts';

type Notes = Pick<NoteColumns, 'n' | 'tick' | 'dur' | 'pitch' | 'maxDur'>;

/** The written pitch at a tick, in cents: of the note that began last. A rest has none. */
export function scorePitchAt({ n, tick, dur, pitch, maxDur }: Notes, at: number): number | undefined {
  for (let i = lowerBound(tick, Math.floor(at) + 1, n) - 1; i >= 0 && tick[i] >= at - maxDur; i--)
    if (pitch[i] >= 0 && at <= tick[i] + dur[i]) return pitch[i] * 100;
  return undefined;
}

/** Tells of a tick whether it lies inside one of these notes. */
export function insideNotes(cols: NoteColumns, ids: readonly string[]): (tick: number) => boolean {
  const places = indicesOf(cols, ids);
  return (tick) => places.some((i) => tick >= cols.tick[i] && tick < cols.tick[i] + cols.dur[i]);
}
