import { type BarMap, barStartTick, type Flow, type Lyric } from '@lumivane/core/music';
import type { ProjectMirror } from '@lumivane/tessik-client/mirror';

/** A note without a pitch has a row of its own below the lowest key. */
export const UNPITCHED = -1;

export const NOTE_FLAGS = {
  /** Its clip follows a motif, or the track is frozen: it can't be edited here. */
  locked: 1,
  spoken: 2,
  /** It sounds across a bar line. */
  tied: 4,
  /** It goes on with the syllable before it. */
  extension: 8,
} as const;

/** The notes of one track as parallel columns, sorted by their start. */
export interface NoteColumns {
  n: number;
  id: string[];
  tick: Int32Array;
  dur: Int32Array;
  /** `UNPITCHED` for a note without one. */
  pitch: Int16Array;
  vel: Uint8Array;
  lyric: (Lyric | undefined)[];
  flow: (Flow | undefined)[];
  flags: Uint8Array;
  /** Places in `clips`. */
  clip: Uint16Array;
  index: Map<string, number>;
  clips: string[];
  trackId: string | null;
  /** The longest note, by which searches are widened. */
  maxDur: number;
  rapN: number;
}

/** The ticks that the notes of a clip may take. */
export interface Room {
  clipId: string;
  first: number;
  last: number;
  /** Its notes follow a motif. */
  derived: boolean;
}

export const EXTENSION_MARKS: ReadonlySet<string> = new Set(['_', '＿', '~', '～']);
export const HYPHEN_MARKS: ReadonlySet<string> = new Set(['-', '–']);

export function noteColumns(rows: number, trackId: string | null = null): NoteColumns {
  return {
    n: rows,
    id: new Array(rows),
    tick: new Int32Array(rows),
    dur: new Int32Array(rows),
    pitch: new Int16Array(rows),
    vel: new Uint8Array(rows),
    lyric: new Array(rows),
    flow: new Array(rows),
    flags: new Uint8Array(rows),
    clip: new Uint16Array(rows),
    index: new Map(),
    clips: [],
    trackId,
    maxDur: 0,
    rapN: 0,
  };
}

const isFrozen = (mirror: ProjectMirror, trackId: string) =>
  mirror.getRow('project', '_')?.mixer?.strips?.[trackId]?.frozen === true;

/** Reads the notes of a track, and the room of each of its clips. */
export function readColumns(
  mirror: ProjectMirror,
  trackId: string | null,
  map: BarMap,
): { cols: NoteColumns; rooms: Room[] } {
  const clips = (trackId === null ? [] : mirror.clipIdsOfTrack(trackId))
    .map((id) => mirror.getRow('clips', id))
    .filter((clip) => clip !== undefined)
    .sort((a, b) => a.startBar - b.startBar);
  const rooms = clips.map(({ id, startBar, endBar, motifRef }) => ({
    clipId: id,
    first: barStartTick(map, startBar),
    last: barStartTick(map, endBar + 1),
    derived: motifRef !== undefined,
  }));
  const frozen = trackId !== null && isFrozen(mirror, trackId);
  const notes = clips.flatMap(({ id }, clip) =>
    [...mirror.noteIdsOfClip(id)].flatMap((noteId) => {
      const row = mirror.getRow('notes', noteId);
      return row ? [{ row, clip, tick: barStartTick(map, row.bar) + row.onsetTickInBar }] : [];
    }),
  );
  notes.sort((a, b) => a.tick - b.tick || (a.row.midiPitch ?? UNPITCHED) - (b.row.midiPitch ?? UNPITCHED));
  const cols = noteColumns(notes.length, trackId);
  cols.clips = clips.map(({ id }) => id);
  for (const [at, { row, clip, tick }] of notes.entries()) {
    const { lyric, flow, vocalMode, durationTicks } = row;
    const spoken = vocalMode === 'rap';
    const crosses = tick + durationTicks > barStartTick(map, row.bar + 1);
    cols.id[at] = row.id;
    cols.tick[at] = tick;
    cols.dur[at] = durationTicks;
    cols.pitch[at] = row.midiPitch ?? UNPITCHED;
    cols.vel[at] = row.velocity;
    cols.lyric[at] = lyric;
    cols.flow[at] = flow;
    cols.clip[at] = clip;
    cols.flags[at] =
      (rooms[clip].derived || frozen ? NOTE_FLAGS.locked : 0) |
      (spoken ? NOTE_FLAGS.spoken : 0) |
      (crosses ? NOTE_FLAGS.tied : 0) |
      (lyric && EXTENSION_MARKS.has(lyric.text) ? NOTE_FLAGS.extension : 0);
    cols.index.set(row.id, at);
    cols.maxDur = Math.max(cols.maxDur, durationTicks);
    if (spoken) cols.rapN++;
  }
  return { cols, rooms };
}

/** The first of the ascending values that is not below the wanted one. */
export function lowerBound(values: ArrayLike<number>, wanted: number, count = values.length): number {
  let low = 0;
  let high = count;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (values[middle] < wanted) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** The places of those notes that still exist, ascending. */
export const indicesOf = ({ index }: NoteColumns, ids: Iterable<string>): number[] =>
  [...ids].flatMap((id) => index.get(id) ?? []).sort((a, b) => a - b);

const places = new WeakMap<readonly string[], { cols: NoteColumns; found: readonly number[] }>();

/** The same for the notes of a gesture, which asks for them in every frame. */
export function placesOf(cols: NoteColumns, ids: readonly string[]): readonly number[] {
  const known = places.get(ids);
  if (known?.cols === cols) return known.found;
  const found = indicesOf(cols, ids);
  places.set(ids, { cols, found });
  return found;
}
