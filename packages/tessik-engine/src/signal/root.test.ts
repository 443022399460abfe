/*
 * Sums decaying sines into piano-like tones and checks that findRoot gives their key to within 5
 * cents, and undefined where nothing repeats.
 */
import { expect, it } from 'vitest';
import { findRoot } from './root.ts';

const RATE = 44_100;
const seconds = (length: number, value: (second: number) => number) =>
  Float32Array.from({ length: length * RATE }, (_, frame) => value(frame / RATE));
const hzOf = (key: number) => 440 * 2 ** ((key - 69) / 12);

/** As on a piano: the lowest octave has next to no fundamental, the highest little else. */
const struck = (key: number) =>
  seconds(1, (second) => {
    let sum = 0;
    for (let partial = 1; partial <= 6; partial++) {
      const hz = partial * hzOf(key);
      // A partial's weight grows with its frequency well below 200 Hz and falls off above: at key
      // 21 the first, 27.5 Hz, weighs about 27 and the sixth, 165 Hz, about 106.
      sum += (Math.sin(2 * Math.PI * hz * second) * hz) / (1 + (hz / 200) ** 3);
    }
    return sum * Math.exp(-2 * second);
  });

it.each([21, 28, 40, 69, 96, 100.4, 108])('finds the root of a struck string at key %f', (key) => {
  expect(findRoot(struck(key), RATE)! / 100).toBeCloseTo(key, 1);
});

it('finds none in noise, in silence and in next to nothing', () => {
  let seed = 1;
  const noise = seconds(1, () => {
    seed = (seed * 16_807) % 2_147_483_647;
    return seed / 2 ** 30 - 1;
  });
  // Twenty frames allow a longest lag of 10, which is no more than the shortest, so findRoot
  // returns before any transform.
  for (const samples of [noise, new Float32Array(RATE), noise.subarray(0, 20), new Float32Array()])
    expect(findRoot(samples, RATE)).toBeUndefined();
});
