import { expect, it } from 'vitest';
import { highlightTerms, paletteProjectRows } from './projects/rows.ts';
import { unseen, withoutScrolledOut } from './terminal/output.ts';

it('shows no output twice', () => {
  expect([0, 7, 9, 10, 12].map((known) => unseen('abc', 10, known))).toEqual(['abc', 'abc', 'c', '', '']);
});

it('skips lines that would scroll out, but no control sequence', () => {
  const lines = Array.from({ length: 9000 }, (_, number) => `${number}\r\n`).join('');
  const tail = lines.slice(lines.indexOf('\r\n3501\r'));
  for (const head of ['1m', 'a\r\n\x1b[31m']) expect(withoutScrolledOut(head + lines)).toBe(`${head}0${tail}`);
  for (const whole of ['a\r\nb\r\n', '\r\n', 'a', '']) expect(withoutScrolledOut(whole)).toBe(whole);
});

it('highlights overlapping matches once, in the case of the text', () => {
  const runs = highlightTerms('My Garden', ['gar', 'arde', 'a', '']).map(({ text, bold }) =>
    bold ? `[${text}]` : text,
  );
  expect(runs.join('')).toBe('My [Gar][de]n');
});

it('puts the current project first', () => {
  const projects = ['a', 'b', 'c'].map((path) => ({ path, name: path }));
  const order = (current?: string) =>
    paletteProjectRows(projects, current).map((row) => ('path' in row ? row.path : '-'));
  expect([order('c').join(''), order().join('')]).toEqual(['c-ab', '-abc']);
});
