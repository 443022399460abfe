/*
 * Checks the parts that compute without a store or a project: keys on cuts, the order of the
 * sampler's points, the arguments for the tool and the text of a loop. `slice` and `p` are base
 * values over which each case lays its own change.
 */
import { expect, it } from 'vitest';
import type { SamplerParameters, Slicing } from '../state/index.ts';
import { loopDetails } from './loops.ts';
import { clampedParameters, quickSamplerArgs } from './sampling.ts';
import { sliceKey } from './slicing.ts';

/**
 * The last two cuts are 4 ms apart, less than the 5 ms step of a key, so the middle one has no
 * room. The longest slice is the last, from 2.004 to 3, with its middle at 2.502.
 */
const slice: Slicing = {
  clipId: 'a',
  by: 'transient',
  sensitivity: 0.5,
  grid: 1,
  range: { start: 1, end: 3 },
  points: [1.5, 2, 2.004],
  sel: -1,
  sourceBpm: null,
  edited: false,
  busy: false,
  error: null,
};
const key = (name: string, more = {}) => ({
  key: name,
  shiftKey: false,
  altKey: false,
  ctrlKey: false,
  metaKey: false,
  ...more,
});

// Each row holds a title, a change to `slice`, the key and the expected change. Null means that
// the key is not used. A move without room still reports `edited`, with equal points.
it.each([
  ['selects the first cut at first', {}, key('ArrowLeft'), { sel: 0 }],
  ['also with Shift', {}, key('ArrowRight', { shiftKey: true }), { sel: 0 }],
  ['stays at the last cut', { sel: 2 }, key('ArrowRight'), { sel: 2 }],
  ['moves a cut', { sel: 0 }, key('ArrowRight', { shiftKey: true }), { points: [1.505, 2, 2.004], edited: true }],
  [
    'leaves cuts that have no room',
    { sel: 1 },
    key('ArrowRight', { shiftKey: true }),
    { points: slice.points, edited: true },
  ],
  ['deletes a cut', { sel: 2 }, key('Delete'), { points: [1.5, 2], sel: 1, edited: true }],
  ['deletes nothing without a choice', {}, key('Backspace'), null],
  ['halves the longest slice', {}, key('A'), { points: [1.5, 2, 2.004, 2.502], sel: 3, edited: true }],
  ['leaves shortcuts alone', { sel: 0 }, key('a', { ctrlKey: true }), null],
])('%s', (_, state, pressed, change) => {
  expect(sliceKey({ ...slice, ...state }, pressed, true)).toEqual(change);
});

/**
 * The root key with a fraction and the blank name are there for the test of the arguments, which
 * expects 60 and no name.
 */
const p: SamplerParameters = {
  start: 1,
  end: 2,
  rootKey: 60.4,
  tuneCents: 0,
  pitchTrack: true,
  oneShot: false,
  loop: 'auto',
  loopStart: 1.2,
  loopEnd: 1.8,
  attack: 0,
  decay: 0,
  sustain: 100,
  release: 60,
  filter: false,
  cutoffHz: 8000,
  resonanceDb: 0,
  gainDb: 0,
  name: ' ',
};

// A start of 5 is held 0.01 before the end at 2. An end of 0 first pulls the start to 0.5, then
// stops at 0.51. A loop end of 1 lies before the loop start and becomes 1.205.
it.each([
  [{ start: 5 }, { start: 1.99, end: 2, loop: 'auto' }],
  [{ end: 0 }, { start: 0.5, end: 0.51 }],
  [{ loopStart: 1.3 }, { loop: 'points', loopStart: 1.3 }],
  [{ loopEnd: 1 }, { loop: 'points', loopStart: 1.2, loopEnd: 1.205 }],
])('keeps the points of the sampler in order: %j', (change, result) => {
  const next = clampedParameters({ p, range: { start: 0.5, end: 3 } }, change);
  for (const [name, value] of Object.entries(result)) {
    const given = next[name as keyof SamplerParameters];
    // Sums such as 1.2 + 0.005 are not exact in floating point.
    if (typeof value === 'number') expect(given).toBeCloseTo(value, 9);
    else expect(given).toBe(value);
  }
});

it('sends the sampler only what counts', () => {
  // The filter is off, the gain is 0, the name is blank and no track is given, so the four fields
  // below must be missing.
  const plain = quickSamplerArgs({ clipId: 'a', p: { ...p, loop: 'points' } });
  expect(plain).toMatchObject({ rootKey: 60, loopMode: 'points', loopStartSeconds: 1.2, loopEndSeconds: 1.8 });
  for (const name of ['gainDb', 'name', 'cutoffHz', 'toTrack']) expect(plain).not.toHaveProperty(name);
  // A one-shot sound does not loop, even with loop points set.
  const oneShot = quickSamplerArgs({ clipId: 'a', trackId: 't', p: { ...p, loop: 'points', oneShot: true } });
  expect(oneShot).toMatchObject({ loopMode: 'off', toTrack: 't' });
  expect(oneShot).not.toHaveProperty('loopStartSeconds');
});

// Covers a changed tempo, one that is equal after rounding, and a one-shot, whose length is not
// shown.
it.each([
  [{ bpm: 92.4, bars: 2.3333 }, 120, '92 → 120 · 2.33 小节'],
  [{ bpm: 92.4, key: 'Am' }, 92, '92 BPM · Am'],
  [{ kind: 'oneshot' as const, bars: 1, percussive: true }, undefined, '单发 · 打击'],
])('tells of a loop %j', (loop, target, text) => {
  expect(loopDetails({ id: 'a', path: 'a', name: 'a', ...loop }, target)).toBe(text);
});
