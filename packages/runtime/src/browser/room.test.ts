/*
 * Checks that a file system without sizes isn't called full.
 */
import { expect, it } from 'vitest';
import { isFull } from './room.ts';

it.runIf(process.platform === 'linux')('takes no disk for full that tells no sizes', () => {
  expect(isFull('/proc')).toBe(false);
});
