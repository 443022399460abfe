/*
 * Tests the effects by sending computed sound through them block by block, at 48 kHz and with the
 * same input on both channels, and measuring what comes out. `through` builds an effect with
 * `createEffect` and runs it; `sine` and `impulse` describe inputs as functions of the frame, and
 * `decibels` measures a stretch given in seconds. One test makes no sound: it checks the mixer's
 * offered effects against the document schema.
 */
import { type EffectNode, fileOfEffect } from '@lumivane/core/music';
import { Check } from 'typebox/value';
import { expect, test } from 'vitest';
import { effectNode } from '../../document/schemas.ts';
import { BLOCK, createEffect, OFFERED_EFFECTS, type Response } from './index.ts';

const RATE = 48_000;

/** What an effect makes of a sound, on both channels. */
function through(node: EffectNode, input: (frame: number) => number, seconds: number, response?: Response) {
  const effect = createEffect(node, RATE, response && { response })!;
  // Rounded up to whole blocks: 0.1 seconds are 4800 frames and become 38 blocks, 4864 frames.
  const left = new Float32Array(Math.ceil((seconds * RATE) / BLOCK) * BLOCK);
  const right = new Float32Array(left.length);
  for (let start = 0; start < left.length; start += BLOCK) {
    // Views into the long arrays, so that what the effect changes in place is the result.
    const [l, r] = [left, right].map((channel) => channel.subarray(start, start + BLOCK));
    for (let i = 0; i < BLOCK; i++) {
      l[i] = input(start + i);
      r[i] = input(start + i);
    }
    effect.process(l, r);
  }
  return { left, right, effect };
}

const sine =
  (freq: number, db = 0) =>
  (frame: number) =>
    10 ** (db / 20) * Math.sin((2 * Math.PI * freq * frame) / RATE);
const impulse = (frame: number) => (frame === 0 ? 1 : 0);
const decibels = (samples: Float32Array, from: number, to = samples.length / RATE) => {
  const heard = samples.subarray(from * RATE, to * RATE);
  // A full-scale sine has a mean square of 0.5, or -3.01 dB, and so reads 0 here. The tiny start
  // value keeps silence from giving minus infinity.
  return 10 * Math.log10(heard.reduce((sum, sample) => sum + sample * sample, 1e-20) / heard.length) + 3.01;
};

test.each<[string, EffectNode, number, number]>([
  ['a low-pass at its frequency', { type: 'filter', kind: 'lowPass', freq: 1000 }, 1000, -3],
  ['a low-pass two octaves up', { type: 'filter', kind: 'lowPass', freq: 1000 }, 4000, -24.3],
  ['a high-pass two octaves down', { type: 'filter', kind: 'highPass', freq: 1000 }, 250, -24.1],
  ['a bell', { type: 'filter', kind: 'peak', freq: 2000, gainDb: 9, q: 2 }, 2000, 9],
  ['a low shelf', { type: 'filter', kind: 'lowShelf', freq: 500, gainDb: -6 }, 40, -6],
  ['a high shelf', { type: 'filter', kind: 'highShelf', freq: 3000, gainDb: 6 }, 18_000, 6],
  ['a compressor', { type: 'dynamics', kind: 'compressor', thresholdDb: -20, ratio: 4 }, 1000, -15],
  ['a compressor that makes up', { type: 'dynamics', kind: 'compressor', thresholdDb: 0, makeupDb: 6 }, 1000, 5.4],
  ['a limiter', { type: 'dynamics', kind: 'limiter', thresholdDb: -12, releaseMs: 500 }, 1000, -12],
  ['an open gate', { type: 'dynamics', kind: 'gate', thresholdDb: -30 }, 1000, 0],
])('%s', (_, node, freq, wanted) => {
  const { left } = through(node, sine(freq), 1);
  // Measured from 0.7 seconds on, to leave the start of the effect out.
  expect(Math.abs(decibels(left, 0.7) - wanted)).toBeLessThan(1);
});

test('a song takes every effect that the mixer offers', () => {
  const ready = OFFERED_EFFECTS.filter(({ node }) => fileOfEffect(node) === undefined);
  expect(
    ready.flatMap(({ node, name }) => (Check(effectNode, node) ? [] : name.en)),
    'effectNode lacks them',
  ).toEqual([]);
});

test('a limiter lets nothing past its threshold, and a closed gate nothing out', () => {
  const burst = (frame: number) => (frame > 1000 ? 1 : 0.1) * sine(3000)(frame);
  const limited = through({ type: 'dynamics', kind: 'limiter', thresholdDb: -6 }, burst, 0.2).left;
  // -6 dB is a factor of 0.50119.
  expect(Math.max(...limited.map(Math.abs))).toBeLessThanOrEqual(0.5012);
  const gated = through({ type: 'dynamics', kind: 'gate', thresholdDb: -30 }, sine(1000, -45), 1).left;
  // 15 dB under the threshold with the default ratio 10 ask for -135 dB, which the gate limits to
  // -80: -45 becomes -125.
  expect(decibels(gated, 0.5)).toBeLessThan(-100);
});

test('a limiter doesn’t bend low tones', () => {
  const { left } = through({ type: 'dynamics', kind: 'limiter', thresholdDb: -1 }, sine(60, 6), 1);
  const crest = 10 ** (-1 / 20);
  // Half a wave of 60 Hz lasts 8.3 ms and the limiter holds for 20, so the gain stays put between
  // crests and the tone comes out merely scaled.
  for (let at = RATE / 2; at < RATE * 0.95; at++) expect(Math.abs(left[at] - crest * sine(60)(at))).toBeLessThan(0.002);
});

test('a delay repeats at its time, each time quieter', () => {
  const { left } = through({ type: 'delay', samples: 1000, feedback: 0.5, mix: 0.5 }, impulse, 0.1);
  expect([left[0], left[1000], left[2000], left[3000]]).toEqual([0.5, 0.5, 0.25, 0.125]);
  // Frame 4000 holds the fifth, 0.0625; frame 5000 would lie beyond the 4864 that are made.
  expect(left.filter((sample) => sample !== 0)).toHaveLength(5);
});

test('a reverb dies away in the time that was asked for, differently on each side', () => {
  for (const seconds of [0.8, 3]) {
    const { left, right } = through({ type: 'reverb', seconds, damping: 0, mix: 1 }, impulse, seconds * 1.2);
    const early = decibels(left, 0.15, 0.25);
    // Half of the time should cost half of the 60 dB.
    const late = decibels(left, 0.15 + seconds / 2, 0.25 + seconds / 2);
    // The highest tones go a little sooner.
    expect(Math.abs(early - late - 30)).toBeLessThan(6);
    expect(left.some((sample, i) => Math.abs(sample - right[i]) > 1e-4)).toBe(true);
  }
});

test('a convolution is what the sum over the response says, without latency', () => {
  // A fixed start gives the same noise at every run.
  let state = 1;
  const random = () => {
    state = (state * 48_271) % 0x7fffffff;
    return state / 0x7fffffff - 0.5;
  };
  const noise = (length: number) => Float32Array.from({ length }, random);
  // Longer than 2048 frames, so that both part sizes of the convolution are used.
  const response: Response = [noise(5000), noise(5000)];
  const input = noise(9000);
  const node: EffectNode = { type: 'custom', kind: 'hal.convolutionReverb', irPath: '', mix: 1 };
  const { left, right } = through(node, (frame) => input[frame] ?? 0, 0.2, response);
  // Chosen at and around the edges of blocks and of large pieces, and past the length of the
  // response.
  for (const frame of [0, 1, 127, 128, 2047, 2048, 2049, 4100, 6000, 8999]) {
    for (const [channel, heard] of [left, right].entries()) {
      let sum = 0;
      for (let lag = 0; lag <= Math.min(frame, 4999); lag++) sum += input[frame - lag] * response[channel][lag];
      expect(Math.abs(heard[frame] - sum)).toBeLessThan(1e-3);
    }
  }
});
