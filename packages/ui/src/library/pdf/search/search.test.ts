import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { expect, it } from 'vitest';
import type { PdfDocument } from '../document/open.ts';
import { activeItem, pdfOutline } from '../drawer/outline.ts';
import { findQuoteInPdf } from '../quotes/in-pdf.ts';
import { searchPdfText } from './search-pdf.ts';

const pdf = (pages: string[]) =>
  ({
    numPages: pages.length,
    getOptionalContentConfig: async () => [],
    getFieldObjects: async () => null,
    getPage: async (number: number) => ({
      // The transform turns the y axis over on a page 200 high, so a destination at 100 comes out
      // as the share 0.5.
      getViewport: () => ({ width: 100, height: 200, transform: [1, 0, 0, -1, 0, 200] }),
      getTextContent: async () => ({
        styles: {},
        items: pages[number - 1]!.split('\n').map((str) => ({ str, hasEOL: true, transform: [] })),
      }),
    }),
    // A reference's number serves as the page index, counted from 0: num 1 is page 2.
    getPageIndex: async ({ num }: { num: number }) => num,
    // Any other name resolves to null, which is how the entry "Nowhere" loses its target.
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
  ['accents in parts', 'A Cafe\u0301-\nteria, a Café', 'CAFÉ', 2],
  ['and in the query', 'Một Café', 'Cafe\u0301', 1],
  ['accents that the query lacks', 'Café, cafe', 'cafe', 2],
  ['but none that it has', 'Schön ist schon schön', 'schön', 2],
  ['German letters written out', 'Die Grö\u00adße, die Groesse', 'groesse', 2],
  ['Korean syllables in parts', '\u1112\u1161\u11ab\u1100\u1173\u11af 한글', '한글', 2],
  ['quotation marks and apostrophes of any kind', 'Don’t say “no”, צה״ל', `don't say "no", צה"ל`, 1],
  ['points and vowel signs that the query lacks', 'בְּרֵאשִׁית، السَّلامُ', 'בראשית، السلام', 1],
  ['letters typed for others', 'إلى المدينة، الى المدینه', 'الى المدينه', 2],
  ['but not the other way round', 'الى، إلى', 'إلى', 1],
  ['parted letters', 'می\u200cخواهم میخواهم', 'می\u200cخواهم', 2],
  ['nothing is nothing', 'a b', '  ', 0],
])('searches a text: %s', async (_, text, query, count) => {
  // Each row is a document of one page, and the last column is the number of hits. In "aaa" the
  // query "aa" counts once, because the second match would overlap the first.
  expect(await searchPdfText(pdf([text]), query)).toHaveLength(count);
});

it('numbers the hits of each page, shows what is around them, and stops at the limit', async () => {
  // The first page gives two hits and the second the third, which reaches the limit of 3, so the x
  // on the last page is not reported.
  const hits = await searchPdfText(pdf(['x x', 'a line that Ends with X and goes on', 'x']), 'x', 3);
  expect(hits.map(({ page, idx }) => [page, idx])).toEqual([
    [1, 0],
    [1, 1],
    [2, 0],
  ]);
  // The match keeps the capital of the page although the query was a small x.
  expect(hits[2]).toMatchObject({ before: 'a line that Ends with ', match: 'X', after: ' and goes on' });
});

/** Three pages in branches of their own, of which the second is no page. */
function damagedPdf(): Uint8Array {
  const page = (text: string) => {
    const drawing = `BT /F 9 Tf 20 100 Td (${text}) Tj ET`;
    const font = '<< /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >>';
    return [
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 600 200] /Resources ${font} /Contents # 0 R >>`,
      `<< /Length ${drawing.length} >>\nstream\n${drawing}\nendstream`,
    ];
  };
  const branch = (kid: number) => `<< /Type /Pages /Parent 2 0 R /Count 1 /Kids [${kid} 0 R] >>`;
  // The order gives the object numbers: catalog 1, page tree 2, branches 3 to 5, first page 6 and
  // 7, third page 10 and 11. The second branch points to object 8, a mere string, and the null
  // fills number 9 so that the later numbers hold.
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Count 3 /Kids [3 0 R 4 0 R 5 0 R] >>',
    ...[branch(6), branch(8), branch(10)],
    ...[...page('The ferry leaves at dawn'), '(lost)', 'null', ...page('The ferryman returns in the evening')],
  ];
  // Each page is followed by its content stream, so # becomes the next object's number: the page
  // at index 5 is object 6 and refers to 7.
  const file = objects.map((object, at) => `${at + 1} 0 obj\n${object.replace('#', `${at + 2}`)}\nendobj\n`).join('');
  return new TextEncoder().encode(`%PDF-1.4\n${file}trailer\n<< /Size 12 /Root 1 0 R >>\n%%EOF`);
}

it('finds words and quotations behind a damaged page, and ends with the document', async () => {
  const opened = await getDocument({ data: damagedPdf(), verbosity: 0 }).promise;
  // Makes sure that the second page really fails; otherwise the next lines would prove nothing
  // about damage.
  await expect(opened.getPage(2)).rejects.toThrow();
  // The hit on page 3 is the beginning of "ferryman", since a query also matches within a word.
  expect((await searchPdfText(opened, 'ferry')).map(({ page }) => page)).toEqual([1, 3]);
  expect(await findQuoteInPdf(opened, 'The ferryman returns in the evening')).toMatchObject({ page: 3, how: 'exact' });
  const closed = await getDocument({ data: damagedPdf(), verbosity: 0 }).promise;
  await Promise.all([opened, closed].map(({ loadingTask }) => loadingTask.destroy()));
  // An unreadable page is passed over, but a destroyed document must reject and not look like a
  // search without hits.
  await expect(searchPdfText(closed, 'ferry')).rejects.toThrow();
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
  // Titles are trimmed, "Part" takes the page of its first child, and "Nowhere" is left out. The
  // top of 500 lies above the page of 200 and becomes y 0, and the bare index 2 becomes page 3.
  expect(items).toEqual([
    { title: 'One', page: 1, children: [{ title: 'Half', page: 1, y: 0.5, children: [] }] },
    { title: 'Part', page: 2, children: [{ title: 'Named', page: 2, y: 0, children: [] }] },
    { title: 'Last', page: 3, children: [] },
  ]);
  // "Half" begins at 0.5, so at 0.4 the entry before it is still active.
  expect([0.4, 0.6].map((y) => activeItem(items, 1, y)?.title)).toEqual(['One', 'Half']);
});
