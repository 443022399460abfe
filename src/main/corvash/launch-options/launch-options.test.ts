/*
 * Compares both option filters on the same values.
 */
import { expect, it } from 'vitest';
import { safeId, safeModel } from './index.ts';

// A regular expression would read `['opus']` as `opus`, so only the type check refuses it.
it.each([
  ['opus[1m]', true, true],
  ['vendor/model:1', false, true],
  ['m'.repeat(128), false, true],
  ['m'.repeat(129), false, false],
  ['opus; rm x', false, false],
  ['opus\n', false, false],
  [['opus'], false, false],
])('%j may be an option: %s, a model: %s', (value, ...expected) => {
  expect([safeId(value) === value, safeModel(value) === value]).toEqual(expected);
});
