/*
 * Checks the meters from three sides: the marks and colour limits of the scales, the fall of a
 * single channel, and the store that is fed whole frames. Time is passed in as a number
 * throughout, so nothing waits for a real clock.
 */
import type { MeterKind } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import { decayMeter, restingMeter } from './ballistics.ts';
import { meterScale } from './scale.ts';
import { StripMeters } from './store.ts';

test.each<[MeterKind, string, number, number]>([
  ['vu', '0:-18 +3:-15 -20:-38', -18, -15],
  ['ppm_din', '+5:-4 0:-9 -50:-59', -9, -4],
  ['ppm_bbc', '7:-6 4:-18 1:-30', -10, -6],
  ['ppm_nordic', '+9:-9 TEST:-18 -36:-54', -18, -9],
  ['ppm_ebu', '+12:-6 TEST:-18 -12:-30', -18, -9],
  ['lufs', '0:0 -23:-23 -60:-60', -14, -9],
  ['sample_peak', '0:0 -3:-3 -60:-60', -6, -0.1],
])('%s has its marks where they belong', (kind, marks, hot, over) => {
  const scale = meterScale(kind);
  // Written as `label:db`, so `+3:-15` is the mark +3 drawn at -15 dBFS.
  const drawn = scale.ticks.map(({ label, db }) => `${label}:${db}`);
  expect(drawn).toEqual(expect.arrayContaining(marks.split(' ')));
  expect([scale.hot, scale.over]).toEqual([hot, over]);
});

test('levels fall between frames, and a held peak stays a while', () => {
  const state = { ...restingMeter(1000), level: 0, hold: 0, acc: 1 };
  // 24 dB a second over 500 ms make 12; the delay of 250 ms in the next line halves that.
  expect(decayMeter(null, state, 1500).level).toBe(-12);
  expect(decayMeter(null, state, 1500, 250).level).toBe(-6);
  expect(decayMeter(null, state, 2500).hold).toBe(0);
  // The hold stands for 1500 ms, until 2500, and then falls for 500 ms.
  expect(decayMeter(null, state, 3000).hold).toBe(-12);
  // After one time constant of 65 ms, 1/e of the mean is left.
  expect(decayMeter('vu', state, 1065).level).toBeCloseTo(20 * Math.log10(1 / Math.E), 5);
  // A moment before the state's own counts as no time passed.
  expect(decayMeter(null, state, 900).level).toBe(0);
});

test('every strip is shown on its own kind of meter, and remembers that it was too loud', () => {
  let now = 0;
  const meters = new StripMeters(() => now);
  // Only `a` has a kind of its own; `b` takes the one of the view.
  meters.setKinds({ strips: { a: { meter: 'vu' } } });
  meters.setViewKind('k20');
  const frame = (tMs: number, ...values: number[]) => {
    now = tMs;
    meters.feed({ ev: 'meters', project: 'p', layout: 1, strips: ['a', 'b'], tMs }, Float32Array.from(values));
  };
  // A steady sine at -20 dBFS on both.
  const sine = [0.1, 0.1, 0.1 / Math.SQRT2, 0.1 / Math.SQRT2];
  // Lasts about ten of the slowest time constants, so both means have settled.
  for (let at = 0; at < 3000; at += 33) frame(at, ...sine, ...sine);
  expect(meters.read('a')).toMatchObject({ kind: 'vu', clipped: false });
  expect(meters.read('a').left.level).toBeCloseTo(-20, 1);
  expect(meters.read('b').kind).toBe('k20');
  expect(meters.read('b').left.level).toBeCloseTo(-20, 1);
  // A peak of exactly 1 already counts as clipped.
  frame(3010, 1, 0, 0, 0, ...sine);
  expect([meters.read('a').clipped, meters.read('b').clipped]).toEqual([true, false]);
  meters.resetClip('a');
  expect(meters.read('a').clipped).toBe(false);
});
