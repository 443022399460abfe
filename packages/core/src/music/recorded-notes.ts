import type { AudioClipRow, NoteMarks, Retuning } from './rows.ts';
import { sameValue } from './song-file.ts';

type Timing = NonNullable<AudioClipRow['timing']>;

/** What is changed of the notes in a recording; where the clip lies and what it plays stands beside it. */
export type NoteChanges = Pick<AudioClipRow, 'tuning' | 'noteMarks'>;

/** Notes and marks are known by their place in the recording. */
export const isSamePlace = (a: number, b: number): boolean => Math.abs(a - b) < 0.001;

function along(timing: Timing, second: number, from: 0 | 1): number {
  const next = timing.findIndex((point) => point[from] > second);
  // Outside all sounds as it was recorded.
  if (next <= 0) return second;
  const [start, end] = [timing[next - 1]!, timing[next]!];
  const to = from === 0 ? 1 : 0;
  return start[to] + ((second - start[from]) * (end[to] - start[to])) / (end[from] - start[from]);
}

/** When a second of a recording is heard, counted along the recording. */
export const heardSecond = ({ timing = [] }: Pick<AudioClipRow, 'timing'>, source: number): number =>
  along(timing, source, 0);

/** The second of a recording that is heard at another. */
export const sourceSecond = ({ timing = [] }: Pick<AudioClipRow, 'timing'>, heard: number): number =>
  along(timing, heard, 1);

/** The same changes for notes that are cut: each part keeps those of the whole, and nothing is heard of the cuts. */
export const cutTuning = (tuning: readonly Retuning[], cuts: readonly number[]): Retuning[] =>
  tuning.flatMap((one) => {
    const { startSeconds, endSeconds } = one;
    const isInside = (cut: number) =>
      cut > startSeconds && cut < endSeconds && !isSamePlace(cut, startSeconds) && !isSamePlace(cut, endSeconds);
    const edges = [startSeconds, ...cuts.filter(isInside).sort((a, b) => a - b), endSeconds];
    return edges.slice(1).map((end, index) => ({
      ...one,
      startSeconds: edges[index]!,
      endSeconds: end,
      ...(index > 0 && { legato: true }),
    }));
  });

const placeName = (second: number) => second.toFixed(3);

/** Changes that both sides made to other notes all stand; `onConflict` tells of a note that both changed, as `own` has it. */
function mergeByPlace<One>(
  [was, own, other]: readonly (readonly One[])[],
  placeOf: (one: One) => number,
  onConflict: () => void,
): One[] {
  const [before, mine, theirs] = [was, own, other].map(
    (all = []) => new Map(all.map((one) => [placeName(placeOf(one)), one])),
  ) as [Map<string, One>, Map<string, One>, Map<string, One>];
  const merged = [...new Set([...mine.keys(), ...theirs.keys()])].flatMap((place) => {
    const [first, second, third] = [before.get(place), mine.get(place), theirs.get(place)];
    if (sameValue(first, second)) return third ?? [];
    if (!sameValue(second, third) && !sameValue(first, third)) onConflict();
    return second ?? [];
  });
  return merged.sort((a, b) => placeOf(a) - placeOf(b));
}

/** Marks that only a later version knows. */
function mergeUnknownMarks(sides: readonly NoteChanges[], onConflict: () => void): object {
  const [was = {}, own = {}, other = {}] = sides.map(({ noteMarks = {} }): Record<string, unknown> => {
    const { cuts: _, joins: __, resynth: ___, ...unknown } = noteMarks;
    return unknown;
  });
  const merged = Object.keys({ ...own, ...other }).map((name) => {
    if (sameValue(was[name], own[name])) return [name, other[name]];
    if (!sameValue(was[name], other[name]) && !sameValue(own[name], other[name])) onConflict();
    return [name, own[name]];
  });
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined));
}

/** Three-way merge of what was changed of a recording's notes. */
export function mergeNoteChanges(sides: readonly NoteChanges[], onConflict: () => void): NoteChanges {
  const marksOf = (name: keyof NoteMarks) =>
    mergeByPlace(
      sides.map(({ noteMarks }) => noteMarks?.[name] ?? []),
      (second) => second,
      onConflict,
    );
  const cuts = marksOf('cuts');
  const joins = marksOf('joins');
  const changed = mergeByPlace(
    sides.map(({ tuning = [] }) => tuning),
    ({ startSeconds }) => startSeconds,
    onConflict,
  );
  // Joined by one side and moved by itself by the other, a note stands by itself.
  const apart = joins.filter((second) => changed.some(({ startSeconds }) => isSamePlace(startSeconds, second)));
  // Cut by one side and moved by the other, it is moved in all its parts, but for those that were moved by themselves.
  const tuning = cutTuning(changed, [...cuts, ...apart])
    .sort((a, b) => a.startSeconds - b.startSeconds)
    .filter(
      ({ startSeconds }, index, all) => !all[index + 1] || !isSamePlace(startSeconds, all[index + 1]!.startSeconds),
    );
  return noteChanges(tuning, {
    ...mergeUnknownMarks(sides, onConflict),
    cuts,
    joins: joins.filter((second) => !apart.includes(second)),
    resynth: marksOf('resynth'),
  });
}

/** Both fields as a clip holds them: without what is empty. */
export function noteChanges(tuning: readonly Retuning[], marks: NoteMarks): NoteChanges {
  const noteMarks = Object.fromEntries(
    Object.entries(marks).filter(([, value]) => !Array.isArray(value) || value.length > 0),
  );
  return {
    ...(tuning.length > 0 && { tuning: [...tuning] }),
    ...(Object.keys(noteMarks).length > 0 && { noteMarks }),
  };
}
