import { expect, it } from 'vitest';
import type { PdfDocument } from '../document/open.ts';
import { activeItem, pdfOutline } from '../drawer/outline.ts';
import { searchPdfText } from './search-pdf.ts';

const pdf = (pages: string[]) =>
  ({
    numPages: pages.length,
    getPage: async (number: number) => ({
      getViewport: () => ({ width: 100, height: 200, transform: [1, 0, 0, -1, 0, 200] }),
      getTextContent: async () => ({
        items: pages[number - 1]!.split('\n').map((str) => ({ str, hasEOL: true, transform: [] })),
      }),
    }),
    getPageIndex: async ({ num }: { num: number }) => num,
    getDestination: async (name: string) => (name === 'named' ? [{ num: 1 }, { name: 'FitH' }, 500] : null),
  }) as unknown as PdfDocument;

it.each([
  ['overlaps count once', 'aaa', 'aa', 1],
  ['neighbours all count', 'ABab ab', 'ab', 3],
  ['lines end with a blank', 'one line and the\nnext   line', 'the next line', 1],
  ['but not within Chinese', '渡口已经\n有人等船', '经有人', 1],
  ['a word that a line end divides', 'an exam-\nple, an exam-ple', 'example', 1],
  ['a hyphen that belongs to the word', 'well-\nknown, well-known', 'well-known', 2],
  ['signs are only themselves', 'a.b axb (a.b)', '(a.b', 1],
  ['nothing is nothing', 'a b', '  ', 0],
])('searches a text: %s', async (_, text, query, count) => {
  expect(await searchPdfText(pdf([text]), query)).toHaveLength(count);
});

it('numbers the hits of each page, shows what is around them, and stops at the limit', async () => {
  const hits = await searchPdfText(pdf(['x x', 'a line that Ends with X and goes on', 'x']), 'x', 3);
  expect(hits.map(({ page, idx }) => [page, idx])).toEqual([
    [1, 0],
    [1, 1],
    [2, 0],
  ]);
  expect(hits[2]).toMatchObject({ before: 'a line that Ends with ', match: 'X', after: ' and goes on' });
});

it('reads the contents of a PDF, and knows which entry is being read', async () => {
  const entry = (title: string, dest: unknown, ...items: unknown[]) => ({ title, dest, items });
  const to = (num: number, kind: string, ...rest: unknown[]) => [{ num }, { name: kind }, ...rest];
  const opened = pdf(['', '', '']);
  opened.getOutline = async () =>
    [
      entry(' One ', to(0, 'XYZ', 0, null, 0), entry('Half', to(0, 'XYZ', 0, 100, 0))),
      entry('Part', null, entry('Named', 'named')),
      entry('Nowhere', 'missing'),
      entry('Last', [2, { name: 'Fit' }]),
    ] as never;
  const items = await pdfOutline(opened);
  expect(items).toEqual([
    { title: 'One', page: 1, children: [{ title: 'Half', page: 1, y: 0.5, children: [] }] },
    { title: 'Part', page: 2, children: [{ title: 'Named', page: 2, y: 0, children: [] }] },
    { title: 'Last', page: 3, children: [] },
  ]);
  expect([0.4, 0.6].map((y) => activeItem(items, 1, y)?.title)).toEqual(['One', 'Half']);
});
