/*
 * Feeds each row of made-up frame times to a fresh governor and counts how often it answers true,
 * with no clock and no real frame.
 */
import { expect, it } from 'vitest';
import { GlassGovernor } from './governor.ts';

type Frame = [interval: number, ownWork: number, isMoving?: boolean];
const frames = (count: number, interval: number, ownWork = 1): Frame[] => Array(count).fill([interval, ownWork]);

// The last member is the expected count. Of 49 frames at 50 ms, the 24th fills the sample and
// decides, the next two are skipped, and the 23 left are one short of a second verdict.
it.each<[string, Frame[], number]>([
  ['smooth frames with a stray slow one', [...frames(20, 16.7), ...frames(1, 90), ...frames(20, 16.7)], 0],
  ['frames that the compositor makes late', frames(24, 50), 1],
  ['the two frames after a decision', frames(49, 50), 1],
  ['frames that a script makes late', [...frames(200, 80, 60), ...frames(24, 16.7)], 0],
  ['slow frames with a pause between them', [...frames(20, 50), ...frames(1, 900), ...frames(20, 50)], 0],
  ['two frames a second', frames(5, 500), 1],
  ['long scripts, one after another', frames(30, 500, 400), 0],
  ['pauses between smooth frames', Array.from({ length: 20 }, (_, at): Frame => [at % 2 ? 900 : 16.7, 1]), 0],
  [
    'gaps between short frames while the user scrolls',
    Array.from({ length: 9 }, (_, at): Frame => [at % 2 ? 16.7 : 900, 1, true]),
    1,
  ],
  [
    'a rare gap while the user scrolls',
    Array.from({ length: 200 }, (_, at): Frame => [at % 40 ? 16.7 : 900, 1, true]),
    0,
  ],
])('judges %s', (_, given, times) => {
  const governor = new GlassGovernor();
  expect(given.filter((frame) => governor.frame(...frame))).toHaveLength(times);
});
