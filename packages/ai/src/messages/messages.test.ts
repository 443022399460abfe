/*
 * Pins exact hashes and token estimates.
 */
import { expect, it } from 'vitest';
import { hashText, roughTokens } from './index.ts';

it('hashes as files on disk expect it', () => {
  expect(['hello', ''].map(hashText)).toEqual(['bfb06f3a63cd7226', '488bdcb81aee8d83']);
});

// Each emoji is two units, one counted as wide: 4 + 4 / 4 = 5.
it('counts an East Asian character as four others', () => {
  expect(['abcdef', '你好', '😀😀😀😀'].map(roughTokens)).toEqual([2, 2, 5]);
});
