/*
 * Checks that the text read from a page is the text a viewer would see, and that a quote is still
 * found across a page break when form fields add text of their own. The PDFs are written by hand
 * in `form` and parsed by the real pdf.js, which the mocked loader also hands to the code under
 * test.
 */
import * as library from 'pdfjs-dist/legacy/build/pdf.mjs';
import { beforeAll, expect, it, vi } from 'vitest';
import { findQuoteInPdf } from '../quotes/in-pdf.ts';
import type { PdfDocument } from './open.ts';
import { pageText, wordsOf } from './page-text.ts';

// Vitest lifts this call above the imports; the factory is async and touches `library` only when
// the loader is called.
vi.mock('./open.ts', () => ({ loadPdfLibrary: async () => library }));

beforeAll(() => {
  // There is no drawing surface here, so code that asks for a canvas context has to manage with
  // null.
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null);
});

/** A form of two pages with a layer of answers. With `isFilled` a field has a text, and the layer is off. */
async function form(isFilled: boolean): Promise<PdfDocument> {
  // The text goes into a PDF string unescaped, so it must not hold unbalanced brackets or
  // backslashes.
  const write = (text: string, y: number) => `BT /F 12 Tf 40 ${y} Td (${text}) Tj ET\n`;
  const inLayer = (name: string, content: string) => `/OC /${name} BDC\n${content}EMC\n`;
  const first =
    write('Name of the ferry', 350) +
    inLayer('A', write('forty two', 300)) +
    inLayer('N', write('forty two boats and', 250));
  // Length must be in bytes; counting characters works because the content is plain ASCII.
  const stream = (content: string) => `<</Length ${content.length}>> stream\n${content}\nendstream`;
  const resources = '/Resources <</Font <</F 7 0 R>> /Properties <</A 8 0 R /N 9 0 R>>>>';
  const page = (content: number, more = '') =>
    `<</Type /Page /Parent 2 0 R /MediaBox [0 0 400 400] ${resources} /Contents ${content} 0 R ${more}>>`;
  // An object's number is its place in this list plus one, and the references rely on it: 7 is the
  // font, 8 and 9 are the layers, 10 is the field. Inserting an entry shifts them all.
  const objects = [
    `<</Type /Catalog /Pages 2 0 R /OCProperties <</OCGs [8 0 R 9 0 R] /D <</OFF [${isFilled ? '8 0 R' : ''}]>>>>
      ${isFilled ? '/AcroForm <</Fields [10 0 R] /DA (/F 12 Tf 0 g)>>' : ''}>>`,
    '<</Type /Pages /Kids [3 0 R 4 0 R] /Count 2>>',
    page(5, isFilled ? '/Annots [10 0 R]' : ''),
    page(6),
    stream(first),
    stream(write('their ferrymen', 350)),
    '<</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>',
    '<</Type /OCG /Name (answers)>>',
    '<</Type /OCG /Name (notes)>>',
    '<</Type /Annot /Subtype /Widget /FT /Tx /T (ferry) /V (The Heron) /F 4 /Rect [200 345 350 365]>>',
  ];
  const body = objects.map((object, at) => `${at + 1} 0 obj\n${object}\nendobj\n`).join('');
  // There is no cross-reference table; pdf.js finds the objects by scanning the file.
  const data = new TextEncoder().encode(`%PDF-1.7\n${body}trailer <</Root 1 0 R /Size 11>>\n%%EOF`);
  return (await library.getDocument({ data, verbosity: 0 }).promise) as unknown as PdfDocument;
}

it('has the text that a page shows: what is filled in, and no layer that is off', async () => {
  const [plain, filled] = [await form(false), await form(true)];
  const linesOf = async (opened: PdfDocument) =>
    wordsOf((await pageText(opened, 1)).runs)
      .trim()
      .split(/\n+/);
  expect(await linesOf(plain)).toEqual(['Name of the ferry', 'forty two', 'forty two boats and']);
  expect(await linesOf(filled)).toEqual(['Name of the ferry', 'forty two boats and', 'The Heron']);
  // The field's text comes last among the runs, and its origin has to lie within the field's Rect,
  // which starts at 200, 345.
  const field = (await pageText(filled, 1)).runs.at(-1)!;
  expect(field.transform[4]).toBeGreaterThan(199);
  expect(field.transform[5]).toBeGreaterThan(344);
  // A passage that runs on over the page's end is found where it was, with a form's fields in between or not.
  const quote = 'boats and their ferrymen';
  // The quote starts with the last line of page 1 and ends on page 2, hence one further place in
  // `more`. In the filled form the field's run stands between the two halves.
  const places = await Promise.all([plain, filled].map((opened) => findQuoteInPdf(opened, quote, 1)));
  expect(places[0]?.more).toHaveLength(1);
  expect(places[1]).toEqual(places[0]);
});
