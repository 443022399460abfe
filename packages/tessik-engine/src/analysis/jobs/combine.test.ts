/*
 * Checks subtraction and ensembles on synthetic signals at 8000 Hz, where the right answer is
 * known. A song is built from a tone plus a shifted, scaled backing, and subtracting that backing
 * must give back the tone. The ensemble test mixes two sines far apart in pitch, so that the
 * smaller or the greater at each pitch is a known signal. Errors are compared as power ratios in
 * decibels.
 */
import { expect, test } from 'vitest';
import { ensembleOf, subtracted } from './combine.ts';

const RATE = 8000;
const soundOf = (...channels: Float32Array[]) => ({ channels, sampleRate: RATE, seconds: channels[0].length / RATE });
const signal = (seconds: number, at: (i: number) => number) =>
  Float32Array.from({ length: seconds * RATE }, (_, i) => at(i));
const power = (samples: Float32Array) => samples.reduce((sum, value) => sum + value * value, 0) / samples.length;
const decibels = (a: Float32Array, b: Float32Array) => 10 * Math.log10(power(a) / power(b));

let state = 1;
const noise = () => {
  // The product stays below 2 ** 53, so it is exact and each run gets the same noise.
  state = (state * 48271) % 2147483647;
  return state / 2147483647 - 0.5;
};
/** With a little of what came before, so that it is no more alike at every pitch. */
let last = 0;
/**
 * Each value builds on `last`, so this relies on being filled in ascending order.
 */
const backing = signal(6, () => {
  last = 0.7 * last + noise();
  return last;
});
/**
 * Silent up to one second, so the song begins with the backing alone.
 */
const voice = signal(6, (i) => (i > RATE ? 0.2 * Math.sin((2 * Math.PI * 440 * i) / RATE) : 0));

test.each([
  ['late and upside down', 1234, -0.6, { specMatch: false }],
  ['early', -777, 0.9, { specMatch: false }],
  ['late, at each pitch', 1234, 0.6, { specMatch: true }],
] as const)('takes the backing out of a song, which has it %s', (_, delay, gain, { specMatch }) => {
  // A positive delay puts the backing later: 1234 samples are 0.15425 seconds.
  const song = voice.map((value, i) => value + gain * (backing[i - delay] ?? 0));
  const how = { phase: 'auto', matchSilence: false, specMatch } as const;
  const { rest, delaySeconds } = subtracted([soundOf(song), soundOf(backing)], how);
  expect(delaySeconds).toBeCloseTo(delay / RATE, 6);
  const left = rest[0].map((value, i) => value - voice[i]);
  // Below -20 dB, less than a hundredth of the backing's power in the song remains.
  expect(
    decibels(
      left,
      song.map((value, i) => value - voice[i]),
    ),
  ).toBeLessThan(-20);
});

test('makes one of several versions, moment by moment or pitch by pitch', () => {
  const low = signal(1, (i) => Math.sin((2 * Math.PI * 250 * i) / RATE));
  const high = signal(1, (i) => Math.sin((2 * Math.PI * 2000 * i) / RATE));
  const both = low.map((value, i) => value + high[i]);
  // One channel against two: the single one has to serve for both.
  const versions = [soundOf(low), soundOf(both, both)];
  // Samples 2000 to 5999, away from the abrupt ends, whose spectra spread over many pitches.
  const middle = (samples: Float32Array) => samples.subarray(RATE / 4, (3 * RATE) / 4);
  const errorOf = (algorithm: 'min' | 'max', wanted: Float32Array) => {
    const { channels } = ensembleOf(versions, { algorithm, wav: false });
    expect(channels).toHaveLength(2);
    return decibels(middle(channels[0].map((value, i) => value - wanted[i])), middle(wanted));
  };
  expect(errorOf('min', low)).toBeLessThan(-40);
  expect(errorOf('max', both)).toBeLessThan(-40);
  // By wave the smaller magnitude wins: 0.05 stays, while 0.8 and -0.8 both give way to 0.1.
  const quiet = ensembleOf([soundOf(low), soundOf(low.map(() => 0.1))], { algorithm: 'min', wav: true });
  expect(Math.max(...quiet.channels[0])).toBeCloseTo(0.1);
});
