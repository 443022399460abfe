/*
 * Checks on short logs which line `firstError` reports, and that `isErrorOf` looks for the quoted
 * text on that line.
 */
import { expect, test } from 'vitest';
import { firstError, isErrorOf } from './log.ts';

test('an error leads to its line only in the file that it is of', () => {
  const error = firstError(
    '(./part.tex\n! Undefined control sequence.\nl.2 ...long line with \\oops\n  rest\n! Emergency stop.',
  );
  expect(error).toMatchObject({ message: 'Undefined control sequence.', line: 2 });
  expect(isErrorOf(error!, 'a\nA very long line with \\oops rest')).toBe(true);
  expect(isErrorOf(error!, 'a\n\\input{part}')).toBe(false);
  expect(firstError('error: paper.tex:7: Missing $ inserted')).toEqual({ message: 'Missing $ inserted', line: 7 });
});
