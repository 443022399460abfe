/*
 * Checks the steps between a selection or a drawn area and its excerpt: joining lines, writing
 * formulas as markdown, finding the text that a point beside it means, and cutting an area into
 * parts of pages. The inputs are strings, boxes and page sizes built here, so no PDF has to be
 * opened.
 */
import { expect, it } from 'vitest';
import { layPages } from '../pages/layout.ts';
import { pagePieces } from '../pages/pieces.ts';
import { boxSegments } from './area.ts';
import { endBeside, nearestRun, type RunBox } from './nearest-text.ts';
import { cleanSelectedText, runningMarkdown, selectedMarkdown } from './selected-text.ts';

// A hyphen at the end of a line goes if it only split a word, but stays in compounds, links and
// identifiers. Chinese lines join without a blank, while one remains between Latin and Chinese
// text.
it.each([
  ['an exam-\nple of well-known  words', 'an example of well-known words'],
  [
    'from https://a.org/tide-\ntables, doi:10.1/x-\n2 and mea-\nsured',
    'from https://a.org/tide-tables, doi:10.1/x-2 and measured',
  ],
  [
    'Well-\nknown, low-\nrank, e-\nmail, state-of-the-\nart, pre-\nand post-war; well-\nness; Low-rank',
    'Well-known, low-rank, e-mail, state-of-the-art, pre- and post-war; wellness; Low-rank',
  ],
  ['decision-mak-\ning and l’é-\ncole', 'decision-making and l’école'],
  ['清晨的雾\n还没有散，\n“渡口”\n有人', '清晨的雾还没有散，“渡口”有人'],
  ['用 PDF\n阅读', '用 PDF 阅读'],
  [' \u0000\n', ''],
])('joins the lines of %j', (selected, text) => {
  expect(cleanSelectedText(selected)).toBe(text);
});

// A dollar sign in prose is escaped so that it can't open a formula, and so are backticks; a
// command that is already written out stays as it is.
it.each([
  ['设 x² ≤ α，见图', '设 $x^{2} \\leq \\alpha$，见图'],
  ['It costs $5 and x ∈ {1, 2} ± 3%, or $10', 'It costs \\$5 and $x \\in \\{1, 2\\} \\pm 3\\%$, or \\$10'],
  ['the command \\alpha and `code`', 'the command \\alpha and \\`code\\`'],
])('writes %j as markdown', (text, markdown) => {
  expect(runningMarkdown(text)).toBe(markdown);
});

// In the third row a second subscript on the same base makes all scripts fall back to plain
// letters. In the last one a raised number after a full stop is no exponent.
it.each([
  ['h(t) = h _∞ + (h _0 − h _∞ ) e ^− ^λt', '$h(t) = h_{\\infty }+ (h_{0}- h_{\\infty }) e^{-\\lambda t}$'],
  ['σ _k ^2 ≤ x', '$\\sigma _{k}^{2}\\leq x$'],
  ['σ _k ^2 _m ≤ x', '$\\sigma k2m\\leq x$'],
  ['as others found. ^1', 'as others found.1'],
])('keeps what %j has below and above its line', (written, markdown) => {
  // Splits before each `_` or `^` and after the scripted part, so `σ _k ^2 ≤ x` gives four pieces:
  // σ, a lowered k, a raised 2 and `≤ x`.
  const pieces = written.split(/ (?=[_^])|(?<=[_^]\S+) /).map((part) => {
    const script = ({ _: 'sub', '^': 'sup' } as const)[part[0]!];
    return { text: script ? part.slice(1) : part, x: 0, advance: 1, script };
  });
  expect(selectedMarkdown([{ pieces, isCut: false, isCode: false }])).toBe(markdown);
});

it('takes the text that is meant beside it', () => {
  const run = (left: number, right: number, top: number): RunBox => ({ left, right, top, bottom: top + 10 });
  // A title over two columns; the left one ends with a short line.
  const runs = [run(0, 210, 0), run(0, 100, 20), run(0, 30, 34), run(110, 210, 20), run(110, 210, 34)];
  // At 95, 39 the right column's run is only 15 pixels away and the short line's 65, yet the line
  // straight above marks the left column, so run 2 wins. At 104 only the title stands above; it
  // spans both columns, and the nearer run 4 is taken.
  const cases: [x: number, y: number, run: number][] = [
    [50, 25, 1],
    [95, 39, 2],
    [104, 39, 4],
    [50, 32, 1],
    [150, 33, 4],
    [20, 400, 2],
    [400, 25, 3],
  ];
  expect(cases.map(([x, y]) => nearestRun(runs, x, y))).toEqual(cases.map(([, , expected]) => expected));
});

it('takes the whole line that runs to the left, up to the side past which one drags', () => {
  const word = (left: number, right: number, top: number, isRightToLeft = true) => ({
    ...{ left, right, top, bottom: top + 10 },
    isRightToLeft,
  });
  // Below a long line a short one, which ends with two words that are read from left to right.
  const above = [word(150, 200, 0), word(100, 150, 0), word(0, 100, 0)];
  const runs = [...above, word(170, 200, 14), word(120, 140, 14, false), word(140, 170, 14, false)];
  expect([20, 50, 110].map((x) => nearestRun(runs, x, 19))).toEqual([4, 4, 4]);
  // Run 4 is nearest, but run 5 comes later in reading order and so ends the line. At 230 the
  // point lies to the right, where such a line begins; at 130 it is within a run, so no end is
  // meant.
  expect(endBeside(runs, 4, 50)).toEqual({ run: 5, isEnd: true });
  expect(endBeside(runs, 3, 230)).toEqual({ run: 3, isEnd: false });
  expect(endBeside(runs, 4, 130)).toBeNull();
});

it('cuts an area into what it covers of each page, without what is folded', () => {
  const size = { w: 100, h: 100 };
  const folded = pagePieces(1, { folds: [{ id: 'f', page: 1, y0: 0.4, y1: 0.6 }], bands: [] });
  const layout = layPages([size, size], [folded, pagePieces(2, { folds: [], bands: [] })], 1000);
  const [first, second] = layout.tops as [number, number];
  // Drawn from the lower right to the upper left, so both pairs of corners arrive reversed. Each
  // page is 1000 pixels high, which makes 300 pixels 0.3.
  const box = { x0: 600, y0: second + 250, x1: 100, y1: first + 300 };
  expect(boxSegments(layout, box)).toEqual([
    { page: 1, rect: [0.1, 0.3, 0.5, 0.1] },
    { page: 1, rect: [0.1, 0.6, 0.5, 0.4] },
    { page: 2, rect: [0.1, 0, 0.5, 0.25] },
  ]);
  // Only 3 pixels wide, one less than the least size.
  expect(boxSegments(layout, { ...box, x1: 597 })).toEqual([]);
});
