import { type AudioClipRow, type Retuning, sampleOfTick, type TimeMap } from '@lumivane/core/music';
import type { MaterialRequest } from '../../material/index.ts';
import { gainOf } from '../../signal/index.ts';
import type { FindMaterial } from './planner.ts';
import type { ClipPlan } from './types.ts';

/** How long an edge takes to fade, so that no cut is heard. */
export const EDGE_SECONDS = 0.003;

interface Piece {
  path: string;
  tuning?: Retuning[];
  start: number;
  end: number;
  /** Frame of the source, at the song's rate, that sounds at the start. */
  offset: number;
}

/** What sounds from where on: one source, or one piece of a take after the other. */
function piecesOf(clip: AudioClipRow, start: number, time: TimeMap): Piece[] {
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

/** A loop bent to the song's tempo, also where that changes within it. */
function bentLoop(clip: AudioClipRow, time: TimeMap, ppq: number): { request: MaterialRequest; length: number } {
  const { sourceBpm } = clip.loopMode!;
  const seconds = clip.lengthSamples / clip.source.sampleRate;
  const endTick = clip.startTick + (seconds * sourceBpm * ppq) / 60;
  const start = sampleOfTick(time, clip.startTick);
  const offset = (clip.offsetSamples * time.sampleRate) / clip.source.sampleRate;
  const inside = [...time.ticks].filter((tick) => tick > clip.startTick && tick < endTick);
  const stretch = [clip.startTick, ...inside, endTick].map((tick): [number, number] => {
    const source = offset + (((tick - clip.startTick) / ppq) * 60 * time.sampleRate) / sourceBpm;
    return [sampleOfTick(time, tick) - start, source];
  });
  // Where the tempo stays, two points say as much as one for each bar.
  const needed = stretch.filter(([result, source], index) => {
    const before = stretch[index - 1];
    const after = stretch[index + 1];
    if (!before || !after) return true;
    const even = before[1] + ((after[1] - before[1]) * (result - before[0])) / (after[0] - before[0]);
    return Math.abs(even - source) > 0.001;
  });
  const rounded = needed.map(([result, source]): [number, number] => [Math.round(result), Math.round(source)]);
  return {
    request: {
      path: clip.source.path,
      stretch: rounded,
      clip: clip.id,
      ...(clip.tuning && { tuning: clip.tuning }),
    },
    length: rounded.at(-1)![0],
  };
}

/** Undefined while its sound is still being decoded. */
export function planAudioClip(
  clip: AudioClipRow,
  time: TimeMap,
  ppq: number,
  find: FindMaterial,
): ClipPlan[] | undefined {
  const start = sampleOfTick(time, clip.startTick);
  const fade = Math.round(EDGE_SECONDS * time.sampleRate);
  const gain = gainOf(clip.gainDb ?? 0);
  if (clip.loopMode?.followTempo && clip.loopMode.sourceBpm > 0) {
    const { request, length } = bentLoop(clip, time, ppq);
    const material = find(request);
    if (!material) return undefined;
    if (material === 'missing') return [];
    return [{ material, start: Math.round(start), length, offset: 0, gain, fadeIn: fade, fadeOut: fade }];
  }
  const pieces = piecesOf(clip, start, time);
  const found = pieces.map(({ path, tuning }) => find({ path, ...(tuning && { tuning, clip: clip.id }) }));
  if (found.includes(undefined)) return undefined;
  return pieces.flatMap((piece, index): ClipPlan[] => {
    const material = found[index];
    if (!material || material === 'missing') return [];
    const from = Math.round(piece.start);
    // Neighbours fade into each other.
    const overlap = index < pieces.length - 1 ? fade : 0;
    const length = Math.round(piece.end) - from + overlap;
    return [{ material, start: from, length, offset: Math.round(piece.offset), gain, fadeIn: fade, fadeOut: fade }];
  });
}
