/*
 * Checks that versions compare as numbers, so 0.9.3 is older than 0.10.0, and that build times
 * don't count.
 */
import { expect, it } from 'vitest';
import { hostOutdated } from './build-stamp.ts';

it.each([
  ['0.9.3+202601010000', true],
  ['0.10.0+202501010000', false],
  ['1.0.0+202501010000', false],
  [undefined, true],
  ['soon', true],
])('a computer with the build %s is too old: %s', (host, outdated) => {
  expect(hostOutdated(host, '0.10.0+202606010000')).toBe(outdated);
});
