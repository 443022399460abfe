/*
 * Checks where the laid-out phonemes start, and where the last one ends, for plain, stored and
 * crowded offsets.
 */
import { expect, it } from 'vitest';
import { layoutPhonemes } from './layout.ts';

// Offsets [30, 30] would start both at 1030, so the second moves on to 1031.
it.each([
  [['n', 'i'], 0, undefined, []],
  [['a', 'b', 'c', 'd'], 100, undefined, [1000, 1020, 1040, 1060, 1100]],
  [['a', 'b', 'c', 'd'], 100, [1, 2], [1000, 1020, 1040, 1060, 1100]],
  [['a', 'b'], 100, [30, 30], [1030, 1031, 1100]],
  [['a', 'b'], 3, [null, 7], [1000, 1007, 1008]],
  [['a', 'b'], 96_000, undefined, [1000, 1060, 97_000]],
])('lays %j over %i ticks, moved by %j', (phonemes, length, offsets, borders) => {
  const spans = layoutPhonemes(1000, length, phonemes, offsets);
  expect([...spans.map(({ t0 }) => t0), ...spans.slice(-1).map(({ t1 }) => t1)]).toEqual(borders);
});
