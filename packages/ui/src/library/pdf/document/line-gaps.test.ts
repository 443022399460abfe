import { expect, it } from 'vitest';
import { type Extent, snapToLineGap } from './line-gaps.ts';

const lines: Extent[] = [
  [0.1, 0.112],
  [0.116, 0.128],
  [0.138, 0.2],
  [0.19, 0.3],
];

it.each([
  ['from a line into the tallest gap in reach', lines.with(0, [0.05, 0.112]), 0.118, 0.133],
  ['not at all in a margin', lines, 0.02, 0.02],
  ['no farther into a gap than its radius', lines, 0.29, 0.315],
  ['not at all where no gap is in reach', lines, 0.2, 0.2],
  ['not at all on a scan', [], 0.12345, 0.1235],
  ['back onto the page', [], 1.2, 1],
])('moves a band %s', (_, extents, y, expected) => expect(snapToLineGap(extents, y, 0.025)).toBe(expected));
