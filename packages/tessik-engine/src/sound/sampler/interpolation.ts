import { kaiser } from '../../signal/index.ts';

/** Frames around a place that have a say in what lies there. */
export const TAPS = 16;
const PHASES = 2048;
const BETA = 7;

/** A windowed sinc for each of the places between two frames. */
const weights = new Float32Array((PHASES + 1) * TAPS);
for (let phase = 0; phase <= PHASES; phase++) {
  for (let tap = 0; tap < TAPS; tap++) {
    const distance = tap - TAPS / 2 + 1 - phase / PHASES;
    const angle = Math.PI * distance;
    weights[phase * TAPS + tap] = kaiser(distance, TAPS, BETA) * (Math.abs(angle) < 1e-9 ? 1 : Math.sin(angle) / angle);
  }
}

/**
 * Reads `count` values of both sides from `place` on, each `step` frames after the last. What is read must begin
 * `TAPS / 2 - 1` frames before and end `TAPS / 2` frames after that.
 */
export function interpolate(
  [left, right]: readonly [Float32Array, Float32Array],
  place: number,
  step: number,
  [toLeft, toRight]: readonly [Float32Array, Float32Array],
  count: number,
): void {
  for (let i = 0; i < count; i++) {
    const exact = place + i * step;
    // Faster than to call a function: this is most of what an instrument costs.
    const frame = exact | 0;
    const row = (((exact - frame) * PHASES + 0.5) | 0) * TAPS;
    const first = frame - TAPS / 2 + 1;
    let a = 0;
    let b = 0;
    for (let tap = 0; tap < TAPS; tap++) {
      const weight = weights[row + tap];
      a += left[first + tap] * weight;
      b += right[first + tap] * weight;
    }
    toLeft[i] = a;
    toRight[i] = b;
  }
}
