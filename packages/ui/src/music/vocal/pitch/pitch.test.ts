/*
 * Checks the parts below the pitch editor with small handmade lanes and notes: reading the model's
 * curve, finding the written pitch, and the rules for adding, removing and moving points of a
 * bend. The bend tests build rows with lane, apply a PointsChange with changed and mostly read the
 * result through valueAtTick.
 */
import { type ControlPointRow, valueAtTick } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { addedPoint, type PointsChange, removedPoints, shiftWithinBends } from './bends.ts';
import { curveAt, readPitchCurve } from './curve.ts';
import { scorePitchAt } from './score.ts';

// Tick 150 lies halfway between 60 and 62, hence 61. Between the segments, as at 301, and after
// the last one there is no value.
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
  // The note at 410 ends at 430, so at 450 the search must reach back to the longer one, which
  // runs from 400 to 500. Pitch -1 marks the spoken note.
  const notes = { tick: [100, 200, 400, 410, 550], dur: [100, 100, 100, 20, 100], pitch: [60, 62, 70, 71, -1] };
  const { tick: starts, dur, pitch } = notes;
  const columns = { tick: Int32Array.from(starts), dur: Int32Array.from(dur), pitch: Int16Array.from(pitch) };
  expect(scorePitchAt({ ...columns, n: 5, maxDur: 100 }, tick)).toBe(cents);
});

type Drawn = [tick: number, value: number, interp?: 'gap'];

/**
 * Ids are made from the ticks, so a test can name the point at 480 as p480.
 */
const lane = (drawn: Drawn[]): ControlPointRow[] =>
  drawn.map(([tick, value, end]) => ({ id: `p${tick}`, laneId: 'l', tick, value, interp: end ?? 'smooth' }));

/**
 * The given list is not altered, so several changes can be tried on the same lane.
 */
const changed = (points: ControlPointRow[], { remove, add }: PointsChange) =>
  [...points.filter(({ id }) => !remove.includes(id)), ...add].sort((a, b) => a.tick - b.tick);

const NOTE = { start: 960, end: 1920 };

it.each<[string, Drawn[], (number | undefined)[]]>([
  ['in an empty lane', [], [undefined, 0, 50, 0, undefined, undefined]],
  [
    'right after another bend',
    [
      [0, 0],
      [480, 80],
      [960, 0, 'gap'],
    ],
    [80, 0, 50, 0, undefined, undefined],
  ],
  [
    'before another bend',
    [
      [2400, 30],
      [2880, 0, 'gap'],
    ],
    [undefined, 0, 50, 0, undefined, 30],
  ],
  ['behind a lane that was left open', [[480, 20]], [20, 20, 50, 20, 20, 20]],
  [
    'among the points of a longer bend',
    [
      [480, 20],
      [960, 20],
      [1920, 20],
      [2400, 20, 'gap'],
    ],
    [20, 20, 50, 20, 20, 20],
  ],
])('bends one note by a point %s', (_, drawn, values) => {
  const points = lane(drawn);
  const after = changed(points, addedPoint(points, { tick: 1440, value: 50 }, NOTE));
  // 1921 is one tick past the note. A bend of its own must have ended there, while a bend that
  // went on before must still go on.
  expect([480, 960, 1440, 1920, 1921, 2400].map((tick) => valueAtTick(after, tick))).toEqual(values);
});

it('leaves no bend open when points go or move', () => {
  const points = lane([
    [0, 0],
    [480, 50],
    [960, 0, 'gap'],
    [2000, 9],
  ]);
  // Without its middle the bend has just its two zero ends left, at 0 and 960, and they go too.
  expect(changed(points, removedPoints(points, new Set(['p480']))).map(({ tick }) => tick)).toEqual([2000]);
  const shorter = changed(points, removedPoints(points, new Set(['p960'])));
  expect([480, 481].map((tick) => valueAtTick(shorter, tick))).toEqual([50, undefined]);
  // The point at 480 gets no further than 959, one tick before its neighbour. The whole bend may
  // move by 900, as its end at 1860 still lies before 2000.
  expect(shiftWithinBends(points, new Set(['p480']), 900)).toBe(479);
  expect(shiftWithinBends(points, new Set(['p960']), -900)).toBe(-479);
  expect(shiftWithinBends(points, new Set(['p0', 'p480', 'p960']), 900)).toBe(900);
});
