/*
 * Bends a steady tone of 220 Hz by two notes that touch at 1 s, and compares pitch and loudness at
 * that seam with and without legato.
 */
import { expect, it } from 'vitest';
import { findPitch } from '../signal/index.ts';
import { retune } from './retune.ts';

const RATE = 48_000;
const tone = Float32Array.from({ length: 2 * RATE }, (_, i) => 0.3 * Math.sin((2 * Math.PI * 220 * i) / RATE));
const before = { startSeconds: 0.4, endSeconds: 1, cents: 300, gainDb: -12 };
const after = { startSeconds: 1, endSeconds: 1.6, cents: 300, gainDb: -12 };

/** The lowest pitch and the loudest sample right where two notes touch. */
function seamOf(tuning: Parameters<typeof retune>[2]): [cents: number, peak: number] {
  const [sound] = retune([tone], RATE, tuning);
  const seam = findPitch(sound.subarray(0.9 * RATE, 1.1 * RATE), RATE).cents.subarray(7, 13);
  // On this scale 440 Hz is 6900, so the tone itself lies at 5700 and the difference is the shift.
  return [Math.min(...seam) - 5700, Math.max(...sound.subarray(0.99 * RATE, 1.01 * RATE))];
}

it('lets a note slide over from the one before, and leaves alone what was finished before notes could', () => {
  const [home, loud] = seamOf([before, after]);
  expect(home).toBeLessThan(200);
  expect(loud).toBeGreaterThan(0.2);
  const [held, even] = seamOf([before, { ...after, legato: true }]);
  expect(held).toBeCloseTo(300, -1);
  // The gain of -12 dB is about 0.25, which makes 0.075 of the peak of 0.3.
  expect(even).toBeLessThan(0.09);
});
