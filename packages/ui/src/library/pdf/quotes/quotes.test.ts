/*
 * Follows quotations to their rectangles on made-up pages: `findQuoteInPdf` for a plain search,
 * `currentAnchor` for an excerpt that was marked before the file changed. The two functions that
 * join rectangles are checked on bare numbers at the end. `pdf` gives just enough of a document
 * for its text to be read, one run for each string. As a run is as wide as its page, a character's
 * place in its string is also its share of the page's width, and the expected rectangles are
 * counted that way.
 */
import type { PageRect, PdfAnchor } from '@lumivane/core/formats';
import { beforeAll, describe, expect, it, vi } from 'vitest';
import type { PdfDocument } from '../document/open.ts';
import { currentAnchor } from './current-place.ts';
import { findQuoteInPdf } from './in-pdf.ts';
import { mergeLineRects, mergeSelectionRects } from './line-rects.ts';

// No canvas gives a context here, so no text can be measured on one, and the expected rectangles
// divide a run's width evenly among its characters.
beforeAll(() => {
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null);
});

/** A document of 100 by 100 units a page, whose lines stand 10 units below each other and are as wide as the page. */
const pdf = (...pages: string[][]) =>
  ({
    numPages: pages.length,
    getOptionalContentConfig: async () => [],
    getFieldObjects: async () => null,
    getPage: async (number: number) => ({
      getViewport: () => ({ width: 100, height: 100, transform: [1, 0, 0, -1, 0, 100] }),
      getTextContent: async () => ({
        styles: {},
        lang: null,
        items: pages[number - 1]!.map((str, line) => ({
          str,
          transform: [10, 0, 0, 10, 0, 90 - 10 * line],
          width: 100,
          height: 10,
          fontName: 'f',
          hasEOL: true,
        })),
      }),
    }),
  }) as unknown as PdfDocument;

/**
 * Keeps other pages apart without matching any quotation.
 */
const filler = ['nothing of interest stands here'];

describe('finding a quotation in a PDF', () => {
  const exact = 'The ferry-man nodded and coiled his rope';
  // Differs from `exact` in "noded" and in "a" for "his", so only an inexact match can find it.
  const near = 'The ferry-man noded and coiled a rope';
  // Each row holds a title, the pages, the quotation, the hinted page and what is expected, with
  // null for no find. A hint of 1 reaches pages 1 to 3. All of these are tried for the unchanged
  // words before any is tried for changed ones, so page 3 wins over the altered page 1. Page 5 is
  // reached only by the last search, which takes unchanged words alone and needs at least 15
  // normalised characters.
  it.each<[string, string[][], string, number | undefined, object | null]>([
    ['over a hyphenated line end', [['the lantern ex-', 'tinguished itself']], 'lantern extinguished', 1, { page: 1 }],
    [
      'whatever signs stand in between',
      [['»The ﬁrst — and last‐ word«']],
      '“the first, and last word”',
      1,
      { page: 1 },
    ],
    ['never with less than four letters', [['a b c']], 'a b c', 1, null],
    ['unchanged two pages on before changed here', [[near], filler, [exact]], exact, 1, { page: 3, how: 'exact' }],
    ['changed near the hint', [filler, [near]], exact, 1, { page: 2, how: 'fuzzy' }],
    ['changed nowhere else', [filler, filler, filler, filler, [near]], exact, 1, null],
    ['unchanged anywhere', [filler, filler, filler, filler, [exact]], exact, undefined, { page: 5, how: 'exact' }],
    ['but not when it is short', [filler, ['his rope']], 'his rope', undefined, null],
    [
      'its longest piece when it was shortened',
      [[exact]],
      'The … nodded and coiled his rope',
      1,
      { page: 1, how: 'exact' },
    ],
  ])('%s', async (_, pages, quote, hint, expected) => {
    const found = await findQuoteInPdf(pdf(...pages), quote, hint);
    // Compares only the fields that a row names, so the rectangles are left open here.
    if (expected) expect(found).toMatchObject(expected);
    else expect(found).toBeNull();
  });

  it('over a page break, from both sides', async () => {
    const pages = pdf(['first', 'and then the river'], ['rose over the meadows', 'last']);
    // Hint 1 tries the break after page 1 directly; hint 2 has no page after it and falls back to
    // the break before it.
    for (const hint of [1, 2]) {
      const found = await findQuoteInPdf(pages, 'the river rose over the meadows', hint);
      expect(found).toMatchObject({ page: 1, more: [{ page: 2 }] });
      // "the river" starts at character 9 of 18, so it covers the right half of its line; the rest
      // fills the whole first line of page 2.
      expect([found?.rects, found?.more?.[0]?.rects].map((rects) => rects?.map(([x, , w]) => [x, w]))).toEqual([
        [[0.5, 0.5]],
        [[0, 1]],
      ]);
    }
    // A quotation that ends on its own page has no second part.
    expect(await findQuoteInPdf(pages, 'and then the river', 1)).not.toHaveProperty('more');
  });

  it('covers just its words, with the full stop', async () => {
    const found = await findQuoteInPdf(pdf(['0123456789', 'abcdefgh.j']), '56789abcdefgh', 1);
    // The quotation starts at character 5 of 10. On the second line it ends after 8 characters,
    // and the full stop makes it 9 of 10; the "j" stays outside.
    expect(found?.rects.map(([x, , w]) => [x, w])).toEqual([
      [0.5, 0.5],
      [0, 0.9],
    ]);
  });
});

describe('the place of an excerpt in a file that may have changed', () => {
  const sentence = 'He who crosses after dark ties up his boat';
  // The full-width box of a line counted from 0, a tenth of the page high like the lines of `pdf`.
  const line = (at: number): PageRect => [0, 0.1 * at, 1, 0.1];
  // The old place is on page 2 in every row, so another expected page means that the excerpt
  // moved.
  const anchor = (quote: string | undefined, ...rects: PageRect[]): PdfAnchor => ({
    type: 'pdf',
    page: 2,
    rects,
    quote,
  });
  // Three lines that push the sentence down to a top of 0.3.
  const other = ['The quiet harbour of the monks', 'lies three miles down the river', 'behind the old mill'];
  // The first two rows differ in a few characters only, so a loose match could settle on the wrong
  // one.
  const rows = ['March 2019 brought 1412 boats', 'April 2019 brought 1418 boats', 'summer came'];
  it.each<[string, string[][], PdfAnchor, number | null, number[]?]>([
    ['unchanged', [filler, [sentence]], anchor(sentence, line(0)), 2, [0]],
    ['further down', [filler, [...other, sentence]], anchor(sentence, line(0)), 2, [0.3]],
    ['pages later', [...Array(9).fill(other), [sentence]], anchor(sentence, line(0)), 10, [0]],
    ['one row down among rows that look alike', [filler, ['May came', ...rows]], anchor(rows[0], line(0)), 2, [0.1]],
    [
      'the nearer one of two',
      [filler, ['his boat', ...other, 'his boat', 'sank']],
      anchor('his boat', line(3)),
      2,
      [0.4],
    ],
    [
      'changed a little',
      [filler, [...other, sentence.replace('after', 'before')]],
      anchor(sentence, line(0)),
      2,
      [0.3],
    ],
    ['gone', [filler, other], anchor(sentence, line(0)), null],
    ['gone with its page', [other], anchor(sentence, line(0)), null],
    ['an area, which has no words', [filler, other], anchor(undefined, line(2)), 2, [0.2]],
  ])('%s', async (_, pages, marked, page, tops = []) => {
    const now = await currentAnchor(pdf(...pages), marked);
    expect(now?.page ?? null).toBe(page);
    expect(now?.rects.map(([, y]) => Math.round(10 * y) / 10) ?? []).toEqual(tops);
  });

  it('marks all of a long excerpt, and both sides of a page break without what stands between', async () => {
    const long = Array.from({ length: 6 }, (_, at) => `${at} ${sentence} in the year ${1900 + at}`);
    // The first 200 characters reach only into the fourth of the six lines, so finding all six
    // depends on the full text in the third argument.
    const moved = await currentAnchor(
      pdf(filler, [...other, ...long]),
      anchor(long.join(' ').slice(0, 200), line(0)),
      long.join(' '),
    );
    expect(moved?.rects).toHaveLength(6);

    // Fills a page up to nine lines with dots and puts its number on the tenth, so that dots and a
    // number stand between the two halves of the sentence.
    const page = (number: string, body: string[]) => [...body, ...Array(9 - body.length).fill('.'), number];
    const pages = [
      ...Array(4).fill(page('7', other)),
      page('8', [...other, 'He who crosses after dark']),
      page('9', ['ties up his boat']),
    ];
    const split = { ...anchor(sentence, line(7)), more: [{ page: 3, rects: [line(1)] }] };
    expect(await currentAnchor(pdf(...pages), split)).toMatchObject({ page: 5, more: [{ page: 6 }] });
  });
});

// The first gap is 0.015, just what `mergeSelectionRects` still joins; the second, 0.02, keeps
// columns apart. The bracket from 0.061 to 0.161 counts only from 0.086 to 0.136, which gives the
// line its height of 0.05.
it.each<[string, typeof mergeLineRects, PageRect[], PageRect[]]>([
  [
    'words of a line',
    mergeSelectionRects,
    [
      [0.1, 0.1, 0.1, 0.02],
      [0.215, 0.101, 0.1, 0.02],
    ],
    [[0.1, 0.1, 0.215, 0.021]],
  ],
  [
    'not columns',
    mergeSelectionRects,
    [
      [0.1, 0.1, 0.1, 0.02],
      [0.22, 0.1, 0.1, 0.02],
    ],
    [
      [0.1, 0.1, 0.1, 0.02],
      [0.22, 0.1, 0.1, 0.02],
    ],
  ],
  [
    'a tall bracket by its middle half',
    mergeLineRects,
    [
      [0.1, 0.1, 0.1, 0.02],
      [0.2, 0.061, 0.01, 0.1],
    ],
    [[0.1, 0.086, 0.11, 0.05]],
  ],
])('joins %s', (_, merge, rects, expected) => {
  expect(merge(rects)).toEqual(expected);
});
