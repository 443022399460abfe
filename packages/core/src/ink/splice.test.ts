/*
 * Checks that a splice stays small, survives JSON and is refused by another text.
 */
import { expect, it } from 'vitest';
import { applySplice, spliceBetween } from './splice.ts';

const long = 'ab😀c'.repeat(9000);

it.for([
  ['nothing', long],
  ['the start', `x${long}`],
  ['the middle', `${long.slice(0, 20_000)}x${long.slice(20_000)}`],
  ['the end', `${long}x`],
  ['a stretch that repeats itself', long.slice(5000)],
])('carries a change of %s in a few blocks, into that text only', ([, next]) => {
  const splice = JSON.parse(JSON.stringify(spliceBetween(long, next!)));
  // The text has 45,000 UTF-16 units, so resending it whole would fail here.
  expect(splice.text.length).toBeLessThan(9000);
  expect(applySplice(long, splice) === next).toBe(true);
  expect(applySplice(long.replace('c', 'd'), splice)).toBeNull();
});
