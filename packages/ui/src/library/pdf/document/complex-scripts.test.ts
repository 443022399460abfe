/*
 * Checks that pages in Arabic, Hebrew and Hindi are read in the order of their words, however
 * their glyphs are drawn. `drawn` writes a small PDF by hand from lines of glyphs, pdf.js opens
 * it, and the text from `pageText` is compared with what a reader would see. The last test makes
 * sure that excerpts which quote the text as drawn still find their place.
 */
import * as library from 'pdfjs-dist/legacy/build/pdf.mjs';
import { beforeAll, expect, it, vi } from 'vitest';
import { currentAnchor } from '../quotes/current-place.ts';
import type { PdfDocument } from './open.ts';
import { drawnText, pageText, wordsOf } from './page-text.ts';

// As a module it can't be loaded beside a simulated page.
vi.mock('@cantoo/pdf-lib', async () => (await import('node:module')).createRequire(import.meta.url)('@cantoo/pdf-lib'));
// The page's text is read with the same pdf.js build that opens the test's documents, and
// `withoutPictures` hands back the document itself. `library` is only touched when the function is
// called, as `vi.mock` is moved above the imports.
vi.mock('./open.ts', () => ({
  fileLength: () => undefined,
  loadPdfLibrary: async () => library,
  withoutPictures: async (opened: PdfDocument) => opened,
}));

// No canvas context is to be had, so the tests can't depend on measuring or drawing there.
beforeAll(() => {
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null);
});

/**
 * In page units. It must fit the font below: `/DW 500` is half an em, which is 5 at size 10.
 */
const WIDTH = 5;
/** Not wide enough to part words by itself. */
const NARROW = 3;
/** One glyph for two letters. */
const LAM_ALEF = '\ue000';
/** The second half of such a ligature: an alef without width. */
const FLAT_ALEF = '\ue001';
/** A blank without room. */
const UNSEEN = '\ue002';
/** Nothing but the page's marks tells what this glyph stands for. */
const UNNAMED = '\ue003';
/**
 * What the font itself says of the made-up glyphs. Other glyphs stand for their own character.
 */
const LETTERS: Record<string, string> = { [LAM_ALEF]: 'لا', [FLAT_ALEF]: 'ا', [UNSEEN]: ' ', [UNNAMED]: '\0' };
const isFlat = (glyph: string): boolean => /[\p{M}\ufc62\ue001\ue002]/u.test(glyph);

interface Line {
  glyphs: string;
  /** What glyphs that are marked together are to be read as. */
  texts?: Record<string, string>;
  /** Its blanks are drawn before all else on the page, as when they come from another font. */
  hasBlanksApart?: boolean;
  /** Glyphs come in the order in which they are read, and blanks are only left out. */
  isFromRight?: boolean;
}

/** A page with lines of glyphs that are all equally wide, but for marks. */
async function drawn(lines: Line[]): Promise<PdfDocument> {
  // Two bytes for each character, high byte first, as the font's Identity-H encoding reads them:
  // "A" gives 0041.
  const hex = (text: string) => Buffer.from(text, 'utf16le').swap16().toString('hex');
  const blanks: string[] = [];
  const content = lines.map(({ glyphs, isFromRight, hasBlanksApart, texts = {} }, line) => {
    let x = isFromRight ? 350 : 50;
    const show = (glyph: string) => {
      // `x` is a glyph's left edge, so from the right the pen moves before drawing, from the left
      // after it. The first glyph from the right thus stands at 345.
      if (isFromRight && !isFlat(glyph)) x -= WIDTH;
      const shown = isFromRight && glyph === ' ' ? '' : `1 0 0 1 ${x} ${350 - 20 * line} Tm <${hex(glyph)}> Tj`;
      if (!isFromRight && !isFlat(glyph)) x += hasBlanksApart && glyph === ' ' ? NARROW : WIDTH;
      return shown;
    };
    // The keys become a pattern as they are, so they must not hold its special characters. Without
    // keys, `$` stands in, since it matches only at the end; an empty alternative would match
    // everywhere and take no glyph.
    const marked = Object.keys(texts).join('|') || '$';
    const pieces = Array.from(glyphs.matchAll(new RegExp(`${marked}|[^]`, 'gu')), ([together]) => {
      const text = texts[together];
      // Marked glyphs carry their reading as `ActualText`, in UTF-16 with its leading `feff`; the
      // others get a mark that says nothing.
      const begin = text ? `/Span <</ActualText <feff${hex(text)}>>> BDC` : '/Span BMC';
      return `${begin} ${[...together].map(show).join(' ')} EMC`;
    });
    const isApart = (piece: string) => hasBlanksApart === true && piece.includes(`<${hex(' ')}>`);
    // Positions are already fixed in each piece, so blanks can move to the start of the page's
    // content without shifting a word.
    blanks.push(...pieces.filter(isApart));
    return pieces.filter((piece) => !isApart(piece)).join('\n');
  });
  // The length in characters is also that in bytes, because glyphs are written as hex and the rest
  // is ASCII.
  const stream = (text: string) => `<</Length ${text.length}>> stream\n${text}\nendstream`;
  const range = '1 begincodespacerange <0000> <ffff> endcodespacerange';
  const used = [...new Set(lines.flatMap(({ glyphs }) => [...glyphs]))];
  const letters = used.map((glyph) => `<${hex(glyph)}> <${hex(LETTERS[glyph] ?? glyph)}>`);
  const unicode = `begincmap ${range} ${used.length} beginbfchar ${letters.join('\n')} endbfchar endcmap`;
  // Only glyphs without width are listed; the others fall back to `/DW`.
  const marks = used.filter(isFlat).map((mark) => `${mark.charCodeAt(0)} [0]`);
  // The order matters: an object's number is its place here plus one, and references such as `5 0
  // R` rely on it. A further object also changes `/Size`.
  const objects = [
    '<</Type /Catalog /Pages 2 0 R>>',
    '<</Type /Pages /Kids [3 0 R] /Count 1>>',
    '<</Type /Page /Parent 2 0 R /MediaBox [0 0 400 400] /Resources <</Font <</F 5 0 R>>>> /Contents 4 0 R>>',
    stream(`BT /F 10 Tf\n${[...blanks, ...content].join('\n')}\nET`),
    '<</Type /Font /Subtype /Type0 /BaseFont /A /Encoding /Identity-H /DescendantFonts [6 0 R] /ToUnicode 7 0 R>>',
    `<</Type /Font /Subtype /CIDFontType2 /BaseFont /A /CIDSystemInfo <</Registry (Adobe) /Ordering (Identity)
      /Supplement 0>> /FontDescriptor <</Type /FontDescriptor /FontName /A /Flags 4>> /DW 500 /W [${marks.join(' ')}]>>`,
    stream(unicode),
  ];
  const body = objects.map((object, at) => `${at + 1} 0 obj\n${object}\nendobj\n`).join('');
  // There is no cross-reference table, so pdf.js has to find the objects by searching the file;
  // `verbosity: 0` keeps its warnings quiet.
  const data = new TextEncoder().encode(`%PDF-1.7\n${body}trailer <</Root 1 0 R /Size 8>>\n%%EOF`);
  return (await library.getDocument({ data, verbosity: 0 }).promise) as unknown as PdfDocument;
}

/**
 * Turns reading order from the right into drawing order from the left. It goes by code points, so
 * a vowel sign comes before its letter.
 */
const reversed = (text: string) => [...text].reverse().join('');

// Each case has a name, the lines as drawn and the text expected from them, with a line break
// between lines.
it.each<[string, Line[], string]>([
  [
    'a browser, letter by letter from the left, with the forms of letters',
    [{ glyphs: `.ﺔﻘﻴﻗد 15 لﻼﺧ (ECG 12-lead) مﻼﺴﻟا` }, { glyphs: '(%37.5) ﻲﻓ' }],
    'السلام (ECG 12-lead) خلال 15 دقيقة.\nفي (37.5%)',
  ],
  [
    'TeX, from the right and without blanks',
    [{ glyphs: `السلام خ${LAM_ALEF}ل 51 دقيقة`, isFromRight: true }],
    'السلام خلال 15 دقيقة',
  ],
  ['half a ligature without width', [{ glyphs: `م${FLAT_ALEF}لسلا` }], 'السلام'],
  ['the same from the right', [{ glyphs: `السل${FLAT_ALEF}م`, isFromRight: true }], 'السلام'],
  ['two marks in one glyph', [{ glyphs: `\ufc62بر` }], 'رب\u0650\u0651'],
  ['Hebrew with its points', [{ glyphs: reversed('בָּרָא 20%').replace('%02', '20%') }], 'בָּרָא 20%'],
  ['an office program that draws two points as one', [{ glyphs: reversed(`ב${UNSEEN}ָרָא שם`) }], 'בָרָא שם'],
  [
    'a comparison in brackets, and a sign before its number',
    [{ glyphs: `.(p < 0.01) ${reversed('ההבדל מובהק')}` }, { glyphs: `±3.1 ${reversed('סטייה')}` }],
    'ההבדל מובהק (p < 0.01).\nסטייה ±3.1',
  ],
  [
    'brackets as they were typed',
    [{ glyphs: reversed('אחת (שתיים) שלוש') }, { glyphs: reversed('(ארבע)') }],
    'אחת (שתיים) שלוש\n(ארבע)',
  ],
  [
    'a number before its unit, but after a name',
    [
      { glyphs: `mmol/L 3.4 ${reversed('الكوليسترول فوق')}` },
      { glyphs: `C° 100 ${reversed('يغلي عند')}` },
      { glyphs: `Windows 11 ${reversed('يعمل هذا على')}` },
    ],
    'الكوليسترول فوق 3.4 mmol/L\nيغلي عند 100 °C\nيعمل هذا على Windows 11',
  ],
  [
    'Hindi as the page says that its glyphs are read',
    [
      { glyphs: `${UNNAMED}हनदी म${UNNAMED}`, texts: { [`${UNNAMED}ह`]: 'हि', नद: 'न्द', [`म${UNNAMED}`]: 'में' } },
      { glyphs: 'ध्वनि।' },
    ],
    'हिन्दी में\nध्वनि।',
  ],
  [
    'Arabic with vowel signs that only the page’s marks tell',
    [{ glyphs: `س${UNNAMED}ر${UNNAMED}د`, texts: { [`${UNNAMED}د`]: 'دَّ', [`${UNNAMED}ر`]: 'رْ' } }],
    'دَّرْس',
  ],
  [
    'blanks that are drawn apart from the words',
    [
      { glyphs: 'नदी का जल', hasBlanksApart: true },
      { glyphs: reversed('كَتب الطالب'), hasBlanksApart: true },
    ],
    'नदी का जल\nكَتب الطالب',
  ],
  [
    'all words where a mark tells only some of them',
    [
      { glyphs: reversed('ברא אלהים'), texts: { [reversed('ברא אלהים')]: 'ב' } },
      { glyphs: 'नदी का जल', texts: { 'नदी का जल': 'न' } },
    ],
    'ברא אלהים\nनदी का जल',
  ],
  ['a quotation in English', [{ glyphs: 'Peace is םולש or مﻼﺳ, too (p. 12).' }], 'Peace is שלום or سلام, too (p. 12).'],
])('reads %s', async (_, lines, text) => {
  const { runs } = await pageText(await drawn(lines), 1);
  expect(wordsOf(runs)).toBe(text);
});

it('leaves excerpts on their words that quote them as they are drawn', async () => {
  const opened = await drawn([
    { glyphs: reversed('كانت السفينة في البحر') },
    { glyphs: reversed('وعاد الملاح إلى بيته') },
  ]);
  // `drawnText` gives the runs before they are put into reading order. The quote is what stands
  // before the first run that ends a line.
  const { runs } = await drawnText(opened, 1);
  const quote = runs
    .slice(
      0,
      runs.findIndex(({ hasEOL }) => hasEOL),
    )
    .map(({ str }) => str)
    .join('');
  // Without this the test would prove nothing: the quote must differ from the text as it is now
  // read.
  expect(wordsOf((await pageText(opened, 1)).runs)).not.toContain(quote);
  const anchor = {
    type: 'pdf' as const,
    page: 1,
    rects: [[0.12, 0.09, 0.3, 0.05] as [number, number, number, number]],
    quote,
  };
  expect(await currentAnchor(opened, anchor)).toEqual(anchor);
  // A quote in reading order is found on the page as well, though the anchor may change.
  expect(await currentAnchor(opened, { ...anchor, quote: 'السفينة في البحر' })).toMatchObject({ page: 1 });
  // Words that the page has in neither order lead to no place at all.
  expect(await currentAnchor(opened, { ...anchor, quote: reversed('لا أحد يعرف هذا المكان') })).toBeNull();
});
