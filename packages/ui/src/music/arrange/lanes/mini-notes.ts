import { type BarMap, barStartTick } from '@lumivane/core/music';
import type { ProjectMirror } from '@lumivane/tessik-client/mirror';

/** A clip's notes as parallel lists, sorted by their start. */
export interface MiniNotes {
  tick: Float64Array;
  pitch: Float32Array;
  dur: Float32Array;
  lo: number;
  hi: number;
  /** The longest note, for finding those that reach into a stretch. */
  longest: number;
}

const UNPITCHED = 60;

export function miniNotesOf(mirror: ProjectMirror, clipId: string, map: BarMap): MiniNotes {
  const rows = mirror.noteIdsOfClip(clipId).flatMap((id) => mirror.getRow('notes', id) ?? []);
  const placed = rows.map((note) => ({
    tick: barStartTick(map, note.bar) + note.onsetTickInBar,
    pitch: note.midiPitch ?? UNPITCHED,
    dur: note.durationTicks,
  }));
  placed.sort((a, b) => a.tick - b.tick);
  let lo = Number.POSITIVE_INFINITY;
  let hi = Number.NEGATIVE_INFINITY;
  let longest = 0;
  for (const { pitch, dur } of placed) {
    lo = Math.min(lo, pitch);
    hi = Math.max(hi, pitch);
    longest = Math.max(longest, dur);
  }
  return {
    tick: Float64Array.from(placed, (note) => note.tick),
    pitch: Float32Array.from(placed, (note) => note.pitch),
    dur: Float32Array.from(placed, (note) => note.dur),
    lo,
    hi,
    longest,
  };
}

/** The first entry at or after a value, in a sorted list. */
export function lowerBound(sorted: ArrayLike<number>, value: number): number {
  let low = 0;
  let high = sorted.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (sorted[middle] < value) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** Four numbers for each note, used again by the next call. */
export let noteRects = new Float32Array(1024);

/** Writes x, y, width and height of the notes from `first` up to `end` into `noteRects`, and gives their number. */
export function layoutMiniNotes(
  { tick, pitch, dur, lo, hi }: Pick<MiniNotes, 'tick' | 'pitch' | 'dur' | 'lo' | 'hi'>,
  first: number,
  end: number,
  originTick: number,
  pxPerTick: number,
  left: number,
  top: number,
  bandHeight: number,
  minWidth: number,
): number {
  const count = end - first;
  if (count <= 0) return 0;
  if (noteRects.length < count * 4) noteRects = new Float32Array(count * 6);
  const span = hi - lo;
  const height = Math.min(5, Math.max(1.5, bandHeight / (span + 1)));
  const room = Math.max(0, bandHeight - height);
  for (let index = first, at = 0; index < end; index++) {
    noteRects[at++] = left + (tick[index] - originTick) * pxPerTick;
    noteRects[at++] = top + (span === 0 ? room / 2 : ((hi - pitch[index]) / span) * room);
    noteRects[at++] = Math.max(minWidth, dur[index] * pxPerTick - 0.5);
    noteRects[at++] = height;
  }
  return count;
}
