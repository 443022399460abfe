/*
 * Runs colours through the tone matrices as the filter would, and checks the contrast with text at
 * the extremes of black and white.
 */
import { expect, it } from 'vitest';
import { contrast, lensToneParams, liteToneMatrix, setToneInputs, tintMatrix } from './tone.ts';

/**
 * The two ones stand for full alpha and the constant column. Rows start at 0, 5 and 10 of the flat
 * list, and the alpha row is left out.
 */
const through = (matrix: string, colour: number[]) => {
  const values = matrix.split(' ').map(Number);
  return [0, 5, 10].map((row) => [...colour, 1, 1].reduce((sum, part, at) => sum + part * values[row + at]!, 0));
};
const grey = (level: number) => [level, level, level];

it.each([0, 1])('leaves secondary text readable over black and white at clarity %d', (clarity) => {
  setToneInputs({ clarity });
  for (const dark of [false, true]) {
    const matrix = liteToneMatrix(lensToneParams('panel', dark).tone);
    for (const behind of [0, 1])
      expect(contrast(through(matrix, grey(behind)), grey(dark ? 0.72 : 0.34))).toBeGreaterThan(4.4);
  }
});

it.each([false, true])('keeps a pale tint apart from its white text, dark: %s', (dark) => {
  const matrix = tintMatrix('1 0.8 0.3 1 1 1 1 4.5', dark);
  for (const behind of [0, 1]) expect(contrast(through(matrix, grey(behind)), grey(1))).toBeGreaterThan(4.4);
});
