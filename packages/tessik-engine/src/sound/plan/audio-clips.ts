import {
  type AudioClipRow,
  isSamePlace,
  sameValue,
  sampleOfTick,
  sourceSecond,
  type TimeMap,
  tickOfSample,
} from '@lumivane/core/music';
import type { Bending, Material } from '../../material/index.ts';
import { EDGE_SECONDS, gainOf } from '../../signal/index.ts';
import type { FindMaterial } from './planner.ts';
import type { ClipPlan } from './types.ts';

/** Clips lie on whole ticks, their ends between them: so far apart may lie what goes on without a break. */
const NEAR_TICKS = 1.1;

const endTickOf = ({ startTick, lengthSamples, source, loopMode }: Sounding, time: TimeMap, ppq: number) => {
  const seconds = lengthSamples / source.sampleRate;
  if (loopMode?.followTempo) return startTick + (seconds * loopMode.sourceBpm * ppq) / 60;
  return tickOfSample(time, sampleOfTick(time, startTick) + seconds * time.sampleRate);
};

/** What of a clip makes its sound: how its notes are told apart doesn't. */
type Sounding = Omit<AudioClipRow, 'tuning'> & { tuning?: Bending[] };

function soundingOf({ noteMarks, tuning, ...clip }: Sounding): Sounding {
  if (!tuning) return clip;
  const anew = noteMarks?.resynth ?? [];
  const isAnew = ({ startSeconds }: Bending) => anew.some((second) => isSamePlace(second, startSeconds));
  return { ...clip, tuning: tuning.map((one) => (isAnew(one) ? { ...one, resynth: true } : one)) };
}

/** Takes clips of a track for one where the next goes on with the same recording: there nothing is cut. */
export function joinClips(clips: readonly AudioClipRow[], time: TimeMap, ppq: number): Sounding[] {
  const joined: { whole: Sounding; endTick: number }[] = [];
  for (const clip of clips.map(soundingOf).sort((a, b) => a.startTick - b.startTick)) {
    const { id: _, startTick, offsetSamples, lengthSamples, ...sound } = clip;
    const before = joined.findLast(({ whole, endTick }) => {
      if (Math.abs(endTick - startTick) > NEAR_TICKS) return false;
      if (whole.offsetSamples + whole.lengthSamples !== offsetSamples) return false;
      const { id, startTick: at, offsetSamples: offset, lengthSamples: length, ...other } = whole;
      return sameValue(other, sound);
    });
    const whole = before ? { ...before.whole, lengthSamples: before.whole.lengthSamples + lengthSamples } : clip;
    const one = { whole, endTick: endTickOf(whole, time, ppq) };
    if (before) joined[joined.indexOf(before)] = one;
    else joined.push(one);
  }
  return joined.map(({ whole }) => whole);
}

export interface Piece {
  path: string;
  tuning?: Bending[];
  start: number;
  end: number;
  /** Frame of the source, at the song's rate, that sounds at the start. */
  offset: number;
}

/** What sounds from where on: one source, or one piece of a take after the other. */
export function piecesOf(clip: Sounding, start: number, time: TimeMap): Piece[] {
  const length = (clip.lengthSamples * time.sampleRate) / clip.source.sampleRate;
  const end = start + length;
  const whole = {
    path: clip.source.path,
    ...(clip.tuning && { tuning: clip.tuning }),
    start,
    end,
    offset: (clip.offsetSamples * time.sampleRate) / clip.source.sampleRate,
  };
  const comp = (clip.comp ?? []).toSorted((a, b) => a.tick - b.tick);
  const takes = new Map((clip.takes ?? []).map((take) => [take.id, take]));
  const pieces = comp.flatMap(({ tick, takeId }, index): Piece[] => {
    const take = takes.get(takeId);
    if (!take) return [];
    const from = Math.max(start, index === 0 ? start : sampleOfTick(time, tick));
    const next = comp[index + 1];
    const to = Math.min(end, next ? sampleOfTick(time, next.tick) : end);
    if (to <= from) return [];
    const scale = time.sampleRate / take.sampleRate;
    const offset = take.offsetSamples * scale + from - sampleOfTick(time, take.startTick);
    return [{ path: take.path, start: from, end: to, offset }];
  });
  return pieces.length > 0 ? pieces : [whole];
}

/** Anchors into what is heard of a recording, as anchors into the recording itself. */
function intoSource(anchors: readonly [number, number][], clip: Sounding, sampleRate: number): [number, number][] {
  const { timing } = clip;
  if (!timing) return [...anchors];
  const turns = timing.map(([, heard]) => heard * sampleRate);
  const points = anchors.flatMap(([result, heard], index): [number, number][] => {
    const [nextResult, next] = anchors[index + 1] ?? [result, heard];
    const inside = turns.filter((turn) => turn > heard && turn < next);
    const resultAt = (turn: number) => result + ((turn - heard) * (nextResult - result)) / (next - heard);
    return [[result, heard], ...inside.map((turn): [number, number] => [resultAt(turn), turn])];
  });
  return points.map(([result, heard]) => [
    Math.round(result),
    Math.round(sourceSecond(clip, heard / sampleRate) * sampleRate),
  ]);
}

/**
 * A loop bent to the song's tempo, also where that changes within it. What the recording has right before it is bent with
 * it, `lead` frames long.
 */
function bentLoop(clip: Sounding, time: TimeMap, ppq: number, lead: number) {
  const { sourceBpm } = clip.loopMode!;
  const start = sampleOfTick(time, clip.startTick);
  const offset = (clip.offsetSamples * time.sampleRate) / clip.source.sampleRate;
  const endTick = endTickOf(clip, time, ppq);
  const inside = [...time.ticks].filter((tick) => tick > clip.startTick && tick < endTick);
  const points = [clip.startTick, ...inside, endTick].map((tick): [number, number] => {
    const source = offset + (((tick - clip.startTick) / ppq) * 60 * time.sampleRate) / sourceBpm;
    return [sampleOfTick(time, tick) - start, source];
  });
  const speed = (points[1][1] - points[0][1]) / (points[1][0] - points[0][0]);
  const early = offset - lead * speed;
  const before = early >= 0 ? lead : 0;
  const stretch = points.map(([result, source]): [number, number] => [result + before, source]);
  if (before > 0) stretch.unshift([0, early]);
  // Where the tempo stays, two points say as much as one for each bar.
  const needed = stretch.filter(([result, source], index) => {
    const last = stretch[index - 1];
    const next = stretch[index + 1];
    if (!last || !next) return true;
    const even = last[1] + ((next[1] - last[1]) * (result - last[0])) / (next[0] - last[0]);
    return Math.abs(even - source) > 0.001;
  });
  const rounded = intoSource(needed, clip, time.sampleRate).map(([result, source]): [number, number] => [
    Math.round(result),
    Math.round(source),
  ]);
  const end = start + rounded.at(-1)![0] - before;
  return { stretch: rounded, piece: { path: clip.source.path, start, end, offset: before } };
}

/** Undefined while its sound is still being decoded. */
export function planAudioClip(row: Sounding, time: TimeMap, ppq: number, find: FindMaterial): ClipPlan[] | undefined {
  const clip = soundingOf(row);
  const gain = gainOf(clip.gainDb ?? 0);
  const tuned = clip.tuning && { tuning: clip.tuning, clip: clip.id };
  if (clip.loopMode?.followTempo && clip.loopMode.sourceBpm > 0) {
    const { stretch, piece } = bentLoop(clip, time, ppq, edgeOf(time));
    const material = find({ path: piece.path, stretch, clip: clip.id, ...tuned });
    if (!material) return undefined;
    return material === 'missing' ? [] : [planPiece(piece, material, gain, material.isEnd === true)];
  }
  const pieces = piecesOf(clip, sampleOfTick(time, clip.startTick), time);
  const takes = clip.comp?.length ? undefined : clip.timing;
  const end = Math.ceil(pieces[0].offset + pieces[0].end - pieces[0].start) + 2 * edgeOf(time);
  const timed = takes && {
    stretch: intoSource(
      [
        [0, 0],
        [end, end],
      ],
      clip,
      time.sampleRate,
    ),
    clip: clip.id,
  };
  const found = pieces.map(({ path, tuning }) => find({ path, ...timed, ...(tuning && tuned) }));
  if (found.includes(undefined)) return undefined;
  return pieces.flatMap((piece, index) => {
    const material = found[index];
    if (typeof material !== 'object') return [];
    return planPiece(piece, material, gain, piece.offset + piece.end - piece.start >= material.frames - 1);
  });
}

const edgeOf = ({ sampleRate }: Pick<TimeMap, 'sampleRate'>) => Math.round(EDGE_SECONDS * sampleRate);

/** It fades where it is cut out of its recording: in right before its start, so that the start itself is heard whole. */
function planPiece(piece: Piece, material: Material, gain: number, isEnd: boolean): ClipPlan {
  const start = Math.round(piece.start);
  const offset = Math.round(piece.offset);
  const fade = edgeOf(material);
  const fadeIn = Math.max(0, Math.min(fade, start, offset));
  return {
    material,
    start: start - fadeIn,
    offset: offset - fadeIn,
    length: Math.round(piece.end) - start + fadeIn,
    gain,
    fadeIn,
    fadeOut: isEnd ? 0 : fade,
  };
}
