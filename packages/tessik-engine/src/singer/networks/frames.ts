import { HOP, LEAD } from '../phrase.ts';
import type { Sound } from './layout.ts';

/** Time as networks count it: whole frames from `LEAD` before the first note. */
export interface Frames {
  count: number;
  /** Of each sound. */
  lengths: number[];
  /** The value of a curve at each frame. */
  take(curve: Float32Array): Float32Array;
  /** The same back, one value each `HOP`. */
  give(values: Float32Array, hops: number): Float32Array;
  /** How many frames lie between two moments. */
  between(from: number, to: number): number;
}

/** Moments are rounded, not lengths: else a phrase would drift. Each sound has a frame at least. */
export function framesOf(sounds: readonly Pick<Sound, 'end'>[], { rate, hop }: { rate: number; hop: number }): Frames {
  const seconds = hop / rate;
  const frameAt = (moment: number) => Math.round((moment + LEAD) / seconds);
  const ends: number[] = [];
  for (const { end } of sounds) ends.push(Math.max(frameAt(end), (ends.at(-1) ?? 0) + 1));
  const count = ends.at(-1)!;
  return {
    count,
    lengths: ends.map((end, index) => end - (ends[index - 1] ?? 0)),
    take: (curve) =>
      Float32Array.from({ length: count }, (_, frame) => {
        const place = Math.round((frame * seconds) / HOP);
        return curve[Math.min(place, curve.length - 1)];
      }),
    give: (values, hops) =>
      Float32Array.from({ length: hops }, (_, index) => {
        const place = Math.min((index * HOP) / seconds, count - 1);
        const before = Math.floor(place);
        const next = values[Math.min(before + 1, count - 1)];
        return values[before] + (next - values[before]) * (place - before);
      }),
    between: (from, to) => Math.min(frameAt(to), count) - Math.min(frameAt(from), count),
  };
}
