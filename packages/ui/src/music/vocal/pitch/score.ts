import type { NoteColumns } from '../../roll/columns.ts';
import { indicesOf, lowerBound } from '../../roll/columns.ts';
import type { NoteSpan } from './bends.ts';

type Notes = Pick<NoteColumns, 'n' | 'tick' | 'dur' | 'pitch' | 'maxDur'>;

/** The place of the note that sounds at a tick: the one that began last. */
function soundingAt({ n, tick, dur, pitch, maxDur }: Notes, at: number): number | undefined {
  for (let i = lowerBound(tick, Math.floor(at) + 1, n) - 1; i >= 0 && tick[i] >= at - maxDur; i--)
    if (pitch[i] >= 0 && at <= tick[i] + dur[i]) return i;
  return undefined;
}

/** The written pitch at a tick, in cents. A rest has none. */
export function scorePitchAt(cols: Notes, at: number): number | undefined {
  const i = soundingAt(cols, at);
  return i === undefined ? undefined : cols.pitch[i] * 100;
}

/** From where to where the note at a tick sounds. */
export function noteSpanAt(cols: Notes, at: number): NoteSpan | undefined {
  const i = soundingAt(cols, at);
  return i === undefined ? undefined : { start: cols.tick[i], end: cols.tick[i] + cols.dur[i] };
}

/** Tells of a tick whether it lies inside one of these notes. */
export function insideNotes(cols: NoteColumns, ids: readonly string[]): (tick: number) => boolean {
  const places = indicesOf(cols, ids);
  return (tick) => places.some((i) => tick >= cols.tick[i] && tick < cols.tick[i] + cols.dur[i]);
}
