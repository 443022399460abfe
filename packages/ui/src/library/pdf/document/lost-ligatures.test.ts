import * as library from 'pdfjs-dist/legacy/build/pdf.mjs';
import { beforeAll, expect, it, vi } from 'vitest';
import type { PdfDocument } from './open.ts';
import { pageText, wordsOf } from './page-text.ts';

vi.mock('./open.ts', () => ({
  loadPdfLibrary: async () => library,
  withoutPictures: async (opened: PdfDocument) => opened,
}));

beforeAll(() => {
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null);
});

/** Lines in a font that the page draws by itself, whose signs have no names but their codes; words are set apart. */
async function drawn(lines: string[]): Promise<PdfDocument> {
  const codes = Array.from({ length: 128 }, (_, code) => code);
  const stream = (text: string) => `<</Length ${text.length}>> stream\n${text}\nendstream`;
  const words = (line: string) =>
    line
      .split(' ')
      .map((word) => `<${Buffer.from(word, 'latin1').toString('hex')}>`)
      .join(' -330 ');
  const shown = lines.map((line, at) => `1 0 0 1 50 ${350 - 20 * at} Tm [${words(line)}] TJ`);
  const objects = [
    '<</Type /Catalog /Pages 2 0 R>>',
    '<</Type /Pages /Kids [3 0 R] /Count 1>>',
    '<</Type /Page /Parent 2 0 R /MediaBox [0 0 400 400] /Resources <</Font <</F 5 0 R>>>> /Contents 4 0 R>>',
    stream(`BT /F 10 Tf\n${shown.join('\n')}\nET`),
    `<</Type /Font /Subtype /Type3 /FontBBox [0 0 0 0] /FontMatrix [0.01 0 0 0.01 0 0] /FirstChar 0 /LastChar 127
      /Widths [${codes.map(() => 50).join(' ')}] /Encoding <</Type /Encoding /Differences [0 ${codes.map((code) => `/a${code}`).join('')}]>>
      /CharProcs <<${codes.map((code) => `/a${code} 6 0 R`).join(' ')}>> /Resources <<>>>>`,
    stream('50 0 0 0 50 50 d1 0 0 40 40 re f'),
  ];
  const body = objects.map((object, at) => `${at + 1} 0 obj\n${object}\nendobj\n`).join('');
  const data = new TextEncoder().encode(`%PDF-1.7\n${body}trailer <</Root 1 0 R /Size 7>>\n%%EOF`);
  return (await library.getDocument({ data, verbosity: 0 }).promise) as unknown as PdfDocument;
}

it.each([
  [
    'within, before and after words',
    ['The \frst speci\fed o\u000ece', 'turned o\v'],
    'The first specified office\nturned off',
  ],
  ['at both sides of a line’s end', ['They switch o\v', '\fve \rowers {'], 'They switch off\nfive flowers –'],
  ['but no Greek letters of formulas', ['\v \f x y', 'f \v n'], 'x y\nf n'],
  [
    'but no quotation marks of another encoding',
    ['speci\u001ced e\u001bects \u000eof\u000f'],
    'speci\u001ced e\u001bects \u000eof\u000f',
  ],
])('finds ligatures %s', async (_, lines, text) => {
  const { runs } = await pageText(await drawn(lines), 1);
  expect(wordsOf(runs).replace(/ +/g, ' ').trim()).toBe(text);
});
