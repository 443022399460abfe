/*
 * Checks the lane model on small hand-worked cases: keys and targets, the curve as drawn, the
 * stretch that a change touches, and the edits that gestures produce. Strokes, lines and moved
 * points are compared as commands, so the tests fix what is sent and not only what is shown. Most
 * expected numbers follow from the lane's range, which laneSpecOf supplies. No state is shared
 * beyond constant fixtures, so the tests can run in any order.
 */
import type { ControlPointRow } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import {
  automationTargets,
  changedStretch,
  curveRuns,
  laneKeyOf,
  laneSpecOf,
  lineEdit,
  parseLaneKey,
  pointsEdit,
  smoothPointValues,
  strokeEdit,
  thinDrawnPoints,
} from './index.ts';

const point = (id: string, tick: number, value: number, interp: ControlPointRow['interp'] = 'linear') => ({
  id,
  laneId: 'l',
  tick,
  value,
  interp,
});
const fader = { kind: 'strip', stripId: 's', param: 'fader_db' } as const;
const mute = { kind: 'strip', stripId: 's', param: 'mute' } as const;

test('lane keys name targets, there and back', () => {
  // Each key breaks one rule: an unknown strip parameter, an empty insert id, an empty parameter
  // or bus, an unknown prefix, or no dot in something that is no controller.
  for (const key of ['strip.volume', 'insert.x', 'insert..gain', 'insert.x.', 'send.', 'x.y', 'y'])
    expect(parseLaneKey('t', key), key).toBeUndefined();
  for (const key of ['strip.pan', 'send.bus.2', 'insert.eq1.band.1.gain', 'expr.pitch', 'sustain', 'cc74']) {
    const target = parseLaneKey('t', key);
    expect(target && laneKeyOf(target)).toBe(key);
  }
  // Only the first dot after `insert.` separates the id, so the parameter keeps its own dots.
  expect(parseLaneKey('t', 'insert.eq1.band.1.gain')).toMatchObject({ insertId: 'eq1', param: 'band.1.gain' });
});

test('a track offers what its engine lists, each target once', () => {
  const input = {
    kind: 'instrument' as const,
    sends: ['b'],
    busName: () => 'Hall',
    inserts: [],
    has: new Set<string>(),
  };
  const keys = (more: object) => automationTargets({ ...input, auto: null, ...more }).map(({ key }) => key);
  expect(keys({})).toEqual([
    ...['strip.fader_db', 'strip.pan', 'strip.mute', 'sustain', 'pitch_bend', 'mod_wheel', 'cc11', 'aftertouch'],
    ...['send.b', 'sendPan.b', 'sendMute.b'],
  ]);
  // Listing cc74 twice must give one entry. It also replaces the default controllers, which is why
  // send.b follows at once.
  const cc74 = { target: { kind: 'controller', trackId: 't', controller: 'cc74' }, name: { zh: '亮', en: 'B' } };
  expect(keys({ auto: [cc74, cc74] }).slice(3, 5)).toEqual(['cc74', 'send.b']);
  const sung = automationTargets({
    ...input,
    kind: 'vocal',
    auto: [],
    caps: { params: { gender: false } },
    capsNote: 'no',
  });
  expect(sung.find(({ key }) => key === 'expr.gender')).toMatchObject({ disabled: true, why: 'no' });
});

test('a lane is drawn in runs: steps jump, gaps part, the last value goes on', () => {
  // The step holds 1 until tick 100 and then jumps, which takes two points at that tick. The gap
  // at b ends the first run, and the last value, 5, is carried on to 400.
  const points = [point('a', 0, 1, 'step'), point('b', 100, 2, 'gap'), point('c', 200, 3), point('d', 300, 5)];
  expect(curveRuns(points, 50, 400, 10, [])).toEqual([
    [0, 1, 100, 1, 100, 2],
    [200, 3, 300, 5, 400, 5],
  ]);
  // A line goes on to a point beyond the end.
  expect(curveRuns(points.slice(2), 200, 250, 10, [])).toEqual([[200, 3, 300, 5]]);
});

test('a moved point changes the lane as far as its neighbours bend', () => {
  const points = Array.from({ length: 9 }, (_, at) => point(`${at}`, at * 10, 0, 'smooth'));
  const moved = (at: number) => points.with(at, { ...points[at], value: 1 });
  const changed = (now: ControlPointRow[]) => changedStretch({ points }, { points: now });
  // Smooth curves bend over two points on either side: moving tick 40 touches 20 to 60. Where
  // there is no second neighbour the stretch is open, hence the infinities.
  expect(changed(moved(4))).toEqual([20, 60]);
  expect(changed(moved(1))).toEqual([-Infinity, 30]);
  expect(changed(moved(7))).toEqual([50, Infinity]);
  expect(changed(points.toSpliced(4, 1))).toEqual([20, 60]);
});

test.each<[before: [number, number] | null, now: [number, number] | null, changed: [number, number]]>([
  [null, [10, 20], [10, 20]],
  [
    [10, 20],
    [10, 50],
    [20, 50],
  ],
  [
    [10, 20],
    [5, 10],
    [5, 20],
  ],
  [[10, 20], null, [10, 20]],
  [
    [10, 20],
    [10, 20],
    [Infinity, -Infinity],
  ],
])('a selection that goes from %j to %j changes the lane within %j', (before, now, changed) => {
  const points: ControlPointRow[] = [];
  // Only the difference between the two selections counts: growing from 10–20 to 10–50 touches
  // 20–50. Equal selections give an empty stretch, whose start lies after its end.
  expect(changedStretch({ points, range: before }, { points, range: now })).toEqual(changed);
});

test('strokes and lines become points', () => {
  const volume = laneSpecOf(fader);
  // With a spacing of 10, ticks 4.4 and 4.3 are dropped and 11 stays; 12 stays because it is the
  // last. The value -100 is held at the fader's lowest, -72, and endTick is one past the last
  // point.
  const trail = [0, 4.4, 4.3, 11, 12].map((tick) => ({ tick, value: tick - 100 }));
  expect(strokeEdit(fader, volume, trail, 10)?.commands).toMatchObject([
    { startTick: 0, endTick: 13, points: [{ tick: 0, value: -72 }, { tick: 11 }, { tick: 12 }] },
  ]);
  const toggle = laneSpecOf(mute);
  // Both samples round to tick 3, and such a stroke is expected to give no edit.
  expect(
    strokeEdit(
      mute,
      toggle,
      [
        { tick: 3.2, value: 1 },
        { tick: 2.8, value: 0 },
      ],
      1,
    ),
  ).toBeUndefined();
  // The line is drawn leftwards, yet its points come out in tick order. The first value, 0.9,
  // becomes 1 and holds from tick 2, and tick 9 gets the 0.
  expect(lineEdit(mute, toggle, { tick: 9, value: 0.9 }, { tick: 2, value: 0 })?.commands).toMatchObject([
    {
      startTick: 2,
      endTick: 10,
      points: [
        { tick: 2, value: 1 },
        { tick: 9, value: 0 },
      ],
    },
  ]);
});

test('moved points send only what changed', () => {
  const spec = laneSpecOf(fader);
  const points = [point('a', 0, 0), point('b', 10, 12), point('c', 20, -12)];
  const both = new Set(['a', 'b']);
  expect(pointsEdit(spec, points, both, {})).toBeUndefined();
  // The 0.5 is a share of the lane's height, not decibels: half of 84 dB lifts a from 0 to 42,
  // which is held at 12. Point b is at 12 already, so it is left out.
  expect(pointsEdit(spec, points, both, { value: 0.5 })).toMatchObject({
    label: '上下拉',
    commands: [{ edits: [{ pointId: 'a', value: 12 }] }],
  });
  // Point a can't go below tick 0 and so doesn't change, while b still moves from 10 to 5.
  expect(pointsEdit(spec, points, both, { ticks: -5 })?.commands).toEqual([
    { cmd: 'updatePoints', edits: [{ pointId: 'b', tick: 5 }] },
  ]);
  // A point counts twice and its neighbours once: b is (0 + 2·12 - 12) / 4 = 3, and a, with one
  // neighbour, is (2·0 + 12) / 3 = 4. Both use the old values, and the unselected c still counts
  // as a neighbour.
  expect(smoothPointValues(points, new Set(['a', 'b']))).toEqual([
    { pointId: 'a', value: 4 },
    { pointId: 'b', value: 3 },
  ]);
});

test('a long stroke keeps its shape with few points', () => {
  // About five full waves between -1000 and 1000, so thinning by mere distance could miss the
  // peaks that the last check asks for.
  const wave = Array.from({ length: 10_000 }, (_, tick) => ({ tick, value: 1000 * Math.sin(tick / 300) }));
  const thin = thinDrawnPoints(wave);
  expect(thin.length).toBeLessThanOrEqual(256);
  expect(thin.at(-1)?.tick).toBe(9999);
  expect(Math.max(...thin.map(({ value }) => value))).toBeGreaterThan(990);
});
