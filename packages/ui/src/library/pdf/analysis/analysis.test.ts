/*
 * Checks the analysis of PDF pages as a whole and in its parts. The first test has a TeX source
 * typeset, analyses three pages of the result, compares their Markdown with the expected text and
 * then looks at where translations would be placed. The others hand font names, raw codes,
 * characters, rows and sentences straight to the functions that judge them, and need no PDF.
 */
import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { expect, it, onTestFinished, vi } from 'vitest';
import { needPeer } from '../../../../../../tests/harness/peers.ts';
import { passagesOf } from '../translation/passages.ts';
import { analysePage } from './analyse-page.ts';
import { blockMarkdown } from './blocks.ts';
import { findColumnGutter, readingOrder } from './columns.ts';
import { classifyFontName } from './fonts.ts';
import { decodeFontGlyphs } from './glyphs.ts';
import type { TextItem } from './items.ts';
import { isProse } from './paragraphs.ts';
import { charToTex } from './tex.ts';

// The analysis gets pdf.js from the same legacy build that opens the document here. The factory
// offers nothing else of the module.
vi.mock('../document/open.ts', () => ({ loadPdfLibrary: () => import('pdfjs-dist/legacy/build/pdf.mjs') }));

it('reads a paper in two columns as TeX was given it', async (test) => {
  const folder = mkdtempSync(join(tmpdir(), 'paper-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The source path counts from the working directory, so the tests must be run from the folder
  // that holds `tests`.
  copyFileSync('tests/pdf-bands/paper.tex', join(folder, 'paper.tex'));
  // Batch mode keeps pdflatex from waiting for input at an error; a failing exit code makes this
  // call throw and ends the test.
  execFileSync(needPeer(test, 'pdflatex'), ['-interaction=batchmode', 'paper.tex'], { cwd: folder });
  // pdf.js refuses a Node Buffer, so the bytes go into a plain Uint8Array.
  const data = new Uint8Array(readFileSync(join(folder, 'paper.pdf')));
  const opened = await getDocument({ data, verbosity: 0 }).promise;
  const pages = await Promise.all([1, 2, 3].map((number) => analysePage(opened, number)));
  // Cuts the long common ending off a passage, which leaves "Passage one". Where words are lost,
  // doubled or left broken at a line end, the pattern fails and the ending shows up in the
  // comparison.
  const filler =
    / tells how the travellers gather .{140,160} the uncharacteristically complicated preparations for the crossing\.$/;
  const passages = (names: string) => names.split(' ').map((name) => `Passage ${name}`);
  // One flat list over all pages, so a wrong order of columns or a running title left in fails as
  // well.
  expect(pages.flatMap(({ blocks }) => blocks.map((block) => blockMarkdown(block).replace(filler, '')))).toEqual([
    '## On Waiting for the Ferry',
    '## A. Boatman',
    '## 1 Arrivals',
    'Passage one',
    String.raw`Let $x_{i} \in \mathbb{R}^{n}$ be the place of traveller $i$, and let $\alpha \neq \beta$ be two rates with $\hat{\theta} \leq \frac{1}{2}$. The mean wait is then`,
    String.raw`$$W = \sum_{k=1}^{n} \frac{\lambda_{k}^{2}}{1 - \rho} + \sqrt{a + b} \tag{1}$$`,
    String.raw`where the set $\mathcal{A}$ holds all who came in time.`,
    'Passage two',
    '## 2 Crossings',
    'Passage three',
    'Three things decide the length of a crossing:',
    '- the current, which is strongest in spring and after long rains in the hills;\n- the load $m^{2}$ of the boat.',
    'The work of one crossing is',
    String.raw`$$\int_{0}^{\infty} e^{-t^{2}} dt = (\frac{\pi}{4})^{1/2}$$`,
    'and does not depend on the bank.',
    ...passages('four five six'),
    '## 3 Returns',
    ...passages('seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen'),
    String.raw`Naïve rowers take $f(x) = \sum_{i=1}^{n} a_{i}x^{i+1}$ for the fare (see $g$), with $\vec{v}$ and $\overline{AB}$, where $x \notin S$. The map $x \mapsto \log x$ costs \$5 and takes $\sqrt{2}$ hours.`,
    String.raw`$$\lim_{n\to \infty} \frac{\sqrt{x_{n}^{2} + 1}}{\frac{a}{b} + c} \geq \sin^{2} \theta \text{ for all } \mathbf{w}$$`,
  ]);

  // No translation cuts through a line, stands above its original's end, or replaces what is not its own.
  for (const page of pages) {
    const lines = page.blocks.flatMap(({ paras }) => paras.flatMap((paragraph) => paragraph.lines));
    for (const { block, bottom, place } of passagesOf(page)) {
      // Places are fractions of the page height, measured downwards. Without `y0` the stretch
      // shrinks to the single height `at`.
      const [from, at] = [(place.y0 ?? place.at) * page.height, place.at * page.height];
      // A line reaches from 0.7 of its size above the baseline to 0.15 below it: at size 10 and
      // baseline 100, from 93 to 101.5.
      const covered = lines.filter(({ base, fs }) => base + 0.15 * fs > from && base - 0.7 * fs < at);
      expect(covered).toEqual(place.y0 === undefined ? [] : block.paras.flatMap((paragraph) => paragraph.lines));
      expect(place.at).toBeGreaterThan(bottom - 0.0001);
    }
  }
});

// Only the fields named in a row are compared; the others may hold anything.
it.each([
  ['ABCDEF+CMBSY10', { math: true, sy: true, alph: 'cal', bold: true }],
  ['ABCDEF+CMMIB10', { math: true, mi: true, alph: 'bf' }],
  ['LMMathExtension10-Regular', { math: true, ex: true }],
  ['STIXGeneral-Regular', { math: 'item' }],
  ['NimbusRomNo9L-Medi', { math: false, bold: true }],
])('knows the font %s', (name, expected) => expect(classifyFontName(name)).toMatchObject(expected));

// `undecoded` is forced on, so the codes are read by the font's own table. In CMSY10 "2" becomes
// "∈", while "A", the space and "·" pass through.
it.each([
  ['CMEX10', '0GP\u0010p', '∑(√'],
  ['CMSY10', 'A 2\u0014\u0000f·', 'A ∈≤−{·'],
  ['CMMI10', 'x;\u000e\u0019@', 'x,δπ∂'],
  ['CMR10', '\u0001t', 'Δt'],
])('decodes raw codes of %s', (name, raw, text) =>
  expect(decodeFontGlyphs({ ...classifyFontName(name), undecoded: true }, raw)).toBe(text),
);

// The space after a command such as `\Bbbk ` keeps a following letter from becoming part of its
// name.
it.each([
  ['k', 'bb', '\\Bbbk '],
  ['a', 'scr', 'a'],
  ['\\', undefined, '\\setminus '],
  ['%', undefined, '\\%'],
  ['𝛽', 'bf', '\\boldsymbol{\\beta}'],
] as const)('writes %s in LaTeX', (character, alphabet, tex) => expect(charToTex(character, alphabet)).toBe(tex));

/**
 * Rows of two items, from 50 to 292 and from 308 to 550, 12 apart. The last two signs of each text
 * tell its side and row.
 */
const sideBySide = (count: number): TextItem[][] =>
  Array.from({ length: count }, (_, row) =>
    [50, 308].map((x0, side) => ({
      ...{ str: `some words ${'LR'[side]}${row}`, x0, x1: x0 + 242, fs: 10, base: 12 * row },
      ...{ font: classifyFontName('Times'), math: false },
    })),
  );

it('takes six lines side by side for columns, and reads fewer side after side all the same', () => {
  // On a page 600 wide, 293 to 307 are the whole positions that no run touches, given the half
  // unit of slack on either side.
  expect([5, 6].map((count) => findColumnGutter(sideBySide(count), 600, 10))).toEqual([null, [293, 307]]);
  const order = (count: number) =>
    readingOrder(sideBySide(count).flat()).map((line) => line.map(({ str }) => str.slice(-2)));
  // A single row is read straight across; from two rows on that share the gap, the whole left side
  // comes before the right.
  expect([order(1), order(2)]).toEqual([[['L0', 'R0']], [['L0'], ['L1'], ['R0'], ['R1']]]);
});

it.each([
  ['So <x0/>.', true],
  ['<x0/> iff <x1/>.', false],
  ['Table', false],
  ['两个句子', true],
])('tells whether "%s" is prose', (text, expected) => {
  const prose = text.replace(/<x\d\/>/g, ' ');
  // The second argument always agrees, so the text alone decides.
  expect(isProse({ text, prose, formulas: text.split('<x').length - 1, heading: false }, () => true)).toBe(expected);
});
