/*
 * Checks where a new region of a reference begins and what remains of an A/B choice once its
 * reference or region is gone.
 */
import { expect, it } from 'vitest';
import type { ReferenceAb } from '../state/index.ts';
import { normalizeAb } from './ab.ts';
import { newReferenceRegion } from './references.ts';

const region = (id: string, startSec: number, endSec: number) => ({ id, name: '', startSec, endSec });

// With 99.8 of 100 seconds taken, the 0.2 left are too short for a region. In the last row two
// regions exist, so numbering starts at r3, finds it taken and gives r4.
it.each([
  [[], 100, region('r1', 0, 30)],
  [[], 20, region('r1', 0, 20)],
  [[region('r1', 0, 99.8)], 100, null],
  [[region('r1', 0, 10), region('r3', 10, 20)], 100, region('r4', 20, 50)],
])('after %j of %d seconds begins %j', (regions, duration, next) => {
  expect(newReferenceRegion({ regions }, duration)).toEqual(next);
});

it('forgets what a removed reference was chosen for', () => {
  const references = [{ id: 'a', name: 'A', path: 'a', regions: [region('r1', 0, 1)] }];
  const ab: ReferenceAb = {
    ref: 'a',
    region: 'r1',
    matchBy: 'region',
    listening: 'a',
    tap: 'post_master',
    last: null,
  };
  // Null means there is nothing to correct.
  expect(normalizeAb(ab, references)).toBeNull();
  expect(normalizeAb(ab, [{ ...references[0], regions: [] }])).toMatchObject({ region: null, matchBy: 'integrated' });
  // Without the reference, listening falls back to the mix as well.
  expect(normalizeAb(ab, [])).toMatchObject({ ref: null, region: null, matchBy: 'integrated', listening: 'mix' });
});
