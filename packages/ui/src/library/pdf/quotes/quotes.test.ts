import type { PageRect } from '@lumivane/core/formats';
import { beforeAll, describe, expect, it, vi } from 'vitest';
import type { PdfDocument } from '../document/open.ts';
import { findQuoteInPdf } from './in-pdf.ts';
import { mergeLineRects, mergeSelectionRects } from './line-rects.ts';

beforeAll(() => {
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null);
});

/** A document of 100 by 100 units a page, whose lines stand 10 units below each other and are as wide as the page. */
const pdf = (...pages: string[][]) =>
  ({
    numPages: pages.length,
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

const filler = ['nothing of interest stands here'];

describe('finding a quotation in a PDF', () => {
  const exact = 'The ferry-man nodded and coiled his rope';
  const near = 'The ferry-man noded and coiled a rope';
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
    if (expected) expect(found).toMatchObject(expected);
    else expect(found).toBeNull();
  });

  it('over a page break, from both sides', async () => {
    const pages = pdf(['first', 'and then the river'], ['rose over the meadows', 'last']);
    for (const hint of [1, 2]) {
      const found = await findQuoteInPdf(pages, 'the river rose over the meadows', hint);
      expect(found).toMatchObject({ page: 1, more: [{ page: 2 }] });
      expect([found?.rects, found?.more?.[0]?.rects].map((rects) => rects?.map(([x, , w]) => [x, w]))).toEqual([
        [[0.5, 0.5]],
        [[0, 1]],
      ]);
    }
    expect(await findQuoteInPdf(pages, 'and then the river', 1)).not.toHaveProperty('more');
  });

  it('covers just its words, with the full stop', async () => {
    const found = await findQuoteInPdf(pdf(['0123456789', 'abcdefgh.j']), '56789abcdefgh', 1);
    expect(found?.rects.map(([x, , w]) => [x, w])).toEqual([
      [0.5, 0.5],
      [0, 0.9],
    ]);
  });
});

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
