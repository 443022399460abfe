import { kaiser } from '../signal/index.ts';

const TAPS = 48;
const PHASES = 512;

/** Low-pass filters for positions between two frames, one more than there are phases. */
function filters(cutoff: number): Float32Array[] {
  const beta = 9;
  return Array.from({ length: PHASES + 1 }, (_, phase) =>
    Float32Array.from({ length: TAPS }, (_, tap) => {
      const distance = tap - TAPS / 2 + 1 - phase / PHASES;
      const angle = Math.PI * distance * cutoff;
      return cutoff * kaiser(distance, TAPS, beta) * (angle === 0 ? 1 : Math.sin(angle) / angle);
    }),
  );
}

export function joined(one: Float32Array, other: Float32Array): Float32Array {
  const both = new Float32Array(one.length + other.length);
  both.set(one);
  both.set(other, one.length);
  return both;
}

/**
 * Another sample rate, by windowed sinc interpolation. The function takes the sound piece by piece and gives what is settled;
 * with the last piece, all the rest.
 */
export function resampler(from: number, to: number): (piece: Float32Array[], isLast?: boolean) => Float32Array[] {
  if (from === to) return (piece) => piece;
  const step = from / to;
  const table = filters(Math.min(1, to / from) * 0.96);
  let held: Float32Array[] = [];
  /** The frame with which `held` begins, and the next one of the result. */
  let start = 0;
  let next = 0;
  return (piece, isLast = false) => {
    held =
      held.length > 0 && piece.length > 0 ? held.map((own, index) => joined(own, piece[index])) : [...held, ...piece];
    const end = start + (held[0]?.length ?? 0);
    const until = isLast ? Math.round(end / step) : Math.max(next, Math.floor((end - TAPS / 2) / step));
    const made = held.map((samples) => {
      const result = new Float32Array(until - next);
      for (let i = 0; i < result.length; i++) {
        const place = (next + i) * step;
        const whole = Math.floor(place);
        const phase = (place - whole) * PHASES;
        const a = table[Math.floor(phase)];
        const b = table[Math.floor(phase) + 1];
        const share = phase - Math.floor(phase);
        const first = whole - TAPS / 2 + 1 - start;
        let sum = 0;
        for (let tap = Math.max(0, -first); tap < TAPS && first + tap < samples.length; tap++) {
          sum += samples[first + tap] * (a[tap] + (b[tap] - a[tap]) * share);
        }
        result[i] = sum;
      }
      return result;
    });
    next = until;
    const needed = Math.max(start, Math.floor(next * step) - TAPS / 2 + 1);
    held = held.map((samples) => samples.subarray(needed - start));
    start = needed;
    return made;
  };
}

export const resample = (channels: Float32Array[], from: number, to: number): Float32Array[] =>
  resampler(from, to)(channels, true);
