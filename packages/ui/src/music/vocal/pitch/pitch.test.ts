import { expect, it } from 'vitest';
import { curveAt, readPitchCurve } from './curve.ts';
import { scorePitchAt } from './score.ts';

it.each([
  [50, undefined],
  [100, 60],
  [150, 61],
  [300, 64],
  [301, undefined],
  [500, 70],
  [520, undefined],
])('reads the curve at %i', (tick, value) => {
  const segments = [
    { startTick: 100, ticks: [100, 200, 300], model: [60, 62, 64] },
    { startTick: 500, ticks: [500, 510], model: [70, null] },
  ];
  const curve = readPitchCurve({ segments }, { track: 'v', version: 1, from: 0, to: 900 });
  expect(curveAt(curve!, tick)).toBe(value);
});

it.each([
  ['before the first note', 99, undefined],
  ['inside a note', 150, 6000],
  ['where the next begins', 200, 6200],
  ['where the last ends', 300, 6200],
  ['in a rest', 301, undefined],
  ['below a longer note', 450, 7000],
  ['on a spoken note', 600, undefined],
])('finds the written pitch %s', (_, tick, cents) => {
  const notes = { tick: [100, 200, 400, 410, 550], dur: [100, 100, 100, 20, 100], pitch: [60, 62, 70, 71, -1] };
  const { tick: starts, dur, pitch } = notes;
  const columns = { tick: Int32Array.from(starts), dur: Int32Array.from(dur), pitch: Int16Array.from(pitch) };
  expect(scorePitchAt({ ...columns, n: 5, maxDur: 100 }, tick)).toBe(cents);
});
