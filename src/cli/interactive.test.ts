/*
 * Checks that rows break after spaces, inside overlong words and between wide letters, without the
 * unfinished last row.
 */
import { expect, it } from 'vitest';
import { wholeRows } from './interactive.ts';

it.each([
  ['one two three', 8, ['one two ']],
  ['unbreakable', 4, ['unbr', 'eaka']],
  ['一二三四五', 4, ['一二', '三四']],
  ['short', 8, []],
])('gives the whole rows of %j in %i columns', (text, columns, rows) => expect(wholeRows(text, columns)).toEqual(rows));
