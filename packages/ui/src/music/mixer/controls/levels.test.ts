/*
 * Pins down the fader curve, the steps, the reading of typed levels and the keys, mostly at their
 * edges.
 */
import { expect, test } from 'vitest';
import { dbOfPosition, formatDb, keyStep, positionOfDb, readDb, steppedDb } from './levels.ts';

test('a fader’s way leads to a level and back', () => {
  for (const db of [-60, -33.3, -10, -0.1, 0, 5, 12]) expect(dbOfPosition(positionOfDb(db))).toBeCloseTo(db, 6);
  // The foot of the way means silence, so it gives the lowest level, −200, and not the −144 where
  // the curve starts.
  expect(dbOfPosition(0)).toBe(-200);
  expect(positionOfDb(-200)).toBe(0);
});

// From silence a step counts from −60, hence −59.9; 11.9 + 0.5 would be 12.4 and stops at 12.
test.each([
  [-200, 0.1, -59.9],
  [0, -0.5, -0.5],
  [11.9, 0.5, 12],
])('from %d dB a step of %d leads to %d', (db, step, expected) => expect(steppedDb(db, step)).toBe(expected));

// What `formatDb` writes for silence must be readable again. Empty text is no level, although
// `Number('')` is 0.
test.each([
  ['-6', -6],
  ['−3,5 dB', -3.5],
  ['+20', 12],
  ['-inf', -200],
  [formatDb(-200), -200],
  ['loud', undefined],
  ['', undefined],
])('“%s” typed is %s', (text, expected) => expect(readDb(text)).toBe(expected));

test('keys with a command key are no steps', () => {
  const press = { key: 'ArrowUp', shiftKey: false, altKey: false, ctrlKey: false, metaKey: false };
  const steps = { small: 1, large: 5 };
  expect(keyStep(press, steps)).toBe(1);
  expect(keyStep({ ...press, shiftKey: true }, steps)).toBe(5);
  expect(keyStep({ ...press, key: 'PageDown' }, steps)).toBe(-5);
  expect(keyStep({ ...press, ctrlKey: true }, steps)).toBe(0);
});
