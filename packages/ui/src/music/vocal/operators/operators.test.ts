/*
 * Runs operator records over one note and reads the resulting curve back at chosen ticks. Each
 * case builds its record with operatorRecord; shaped hands it to shapeNote, puts the new points in
 * place of the old ones in the returned range, and looks values up with valueAtTick.
 */
import { type CurvePoint, valueAtTick } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { shapeNote } from './curves.ts';
import { type OperatorRecord, operatorRecord } from './records.ts';

const note = { tick: 960, dur: 960 };
const flat: CurvePoint[] = [{ tick: 0, value: 10, interp: 'step' }];

/** The curve as it is after the operator. */
function shaped(record: OperatorRecord, former: CurvePoint[] = []) {
  const { startTick, endTick, points } = shapeNote(record, note, former, 1920);
  expect(points.every(({ tick }) => tick >= startTick && tick < endTick)).toBe(true);
  // The range is half-open: a former point at startTick gives way to the new ones, while one at
  // endTick stays.
  const others = former.filter(({ tick }) => tick < startTick || tick >= endTick);
  const all = [...others, ...points].sort((a, b) => a.tick - b.tick);
  return (...ticks: number[]) => ticks.map((tick) => valueAtTick(all, tick));
}

it('shapes the curve over a note and leaves what comes after it', () => {
  // The 239.6 is rounded to 240, so the scoop is back at the former pitch at 960 + 240 = 1200.
  const scoop = operatorRecord('scoop', 'pitch', { fromCents: -200, lengthTicks: 239.6 });
  const fall = operatorRecord('fall', 'pitch', { toCents: -300, lengthTicks: 240 });
  expect(shaped(scoop)(960, 1200, 2000)).toEqual([-200, 0, undefined]);
  expect(shaped(scoop, flat)(0, 960, 1200, 2000)).toEqual([10, -200, 10, 10]);
  expect(shaped(fall)(1679, 1919, 1920)).toEqual([0, -300, undefined]);
  expect(shaped(operatorRecord('set', 'tension', { value: 1 }), flat)(959, 960, 1900, 1920)).toEqual([10, 1, 1, 10]);
  expect(shaped(operatorRecord('shift', 'tension', { delta: 5 }), flat)(959, 960, 1900, 1920)).toEqual([
    10, 15, 15, 10,
  ]);
  expect(shaped(operatorRecord('scale', 'tension', { factor: 2 }), flat)(960, 1920)).toEqual([20, 10]);
  const points: CurvePoint[] = [...flat, { tick: 1000, value: 99, interp: 'step' }];
  expect(shaped(operatorRecord('clear', 'tension', {}), points)(1000, 3000)).toEqual([10, 10]);
});

it('lets a vibrato begin late, grow to its depth, and swing around what was there', () => {
  // A quarter of 960 ticks is 240, so the swing begins at 1200. A quarter turn later, at 1260, it
  // reads 10 + 50 = 60, and at 1380 it reads 10 - 50 = -40.
  const values = { depthCents: 50, rateHz: 8, delayRatio: 0.25, fadeInRatio: 0 };
  const curve = shaped(operatorRecord('vibrato', 'pitch', values), flat);
  // 240 ticks for each turn.
  expect(curve(1100, 1200, 1260, 1320, 1380, 1440, 2000)).toEqual([10, 10, 60, 10, -40, 10, 10]);
});
