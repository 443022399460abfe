/*
 * Checks how a title becomes a file name: blanks, slashes, emptiness and length.
 */
import { expect, it } from 'vitest';
import { fileNameOf } from './save-bytes.ts';

it.each([
  [' 一\n二: a/b ', '一 二- a-b'],
  ['\n', '脑图'],
  ['长'.repeat(100), '长'.repeat(73)],
])('names a file after %j', (title, name) => expect(fileNameOf(title)).toBe(name));
