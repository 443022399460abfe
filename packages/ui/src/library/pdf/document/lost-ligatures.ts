import { type DrawnGlyph, drawnGlyphs } from './drawn-glyphs.ts';
import { loadPdfLibrary, type PdfDocument, withoutPictures } from './open.ts';
import type { PageText, TextRun } from './page-text.ts';

/** TeX's first encoding, where it differs from what its codes mean elsewhere. The first three count as blanks there. */
const SIGNS: Record<string, string> = {
  ...{ '\v': 'ff', '\f': 'fi', '\r': 'fl', '\u000e': 'ffi', '\u000f': 'ffl' },
  ...{ '\\': '“', '"': '”', '{': '–', '|': '—' },
  ...{ '\u0010': 'ı', '\u0019': 'ß', '\u001a': 'æ', '\u001b': 'œ', '\u001c': 'ø' },
  ...{ '\u001d': 'Æ', '\u001e': 'Œ', '\u001f': 'Ø' },
};
const LOST = /^[\v\f\r]$/;
const LIGATURE = /^[\v\f\r\u000e\u000f]$/;
/** Ligatures of TeX's other encoding, in which the codes above are rare quotation marks. */
const OTHER_LIGATURE = /^[\u001b-\u001f]$/;
/** A gap that parts words, as a share of the font's size. */
const BLANK = 0.15;
/** So many letters in a row are a word; in formulas hardly any stand so. */
const WORD = 4;

/** Whether a glyph follows another one in the same word. */
const continues = (former: DrawnGlyph | undefined, glyph: DrawnGlyph, size: number): boolean =>
  former !== undefined && isBeside(former, glyph, size) && glyph.x - former.x - former.width < BLANK * size;
const isBeside = (one: DrawnGlyph, other: DrawnGlyph, size: number): boolean => Math.abs(one.y - other.y) < size / 2;

/** The fonts of words with ligatures. Those of formulas have Greek letters under the same codes. */
function proseFonts(drawn: readonly DrawnGlyph[]): Set<string> {
  const fonts = new Set<string>();
  for (const [font, own] of Map.groupBy(drawn, (glyph) => glyph.font)) {
    const count = (signs: RegExp) => own.filter(({ str }) => signs.test(str)).length;
    if (count(LIGATURE) <= count(OTHER_LIGATURE)) continue;
    const size = Math.max(...own.map(({ width }) => width));
    const lengths: number[] = [];
    for (const [at, glyph] of own.entries()) {
      if (continues(own[at - 1], glyph, size)) lengths[lengths.length - 1]!++;
      else lengths.push(1);
    }
    const inWords = lengths.filter((length) => length >= WORD).reduce((sum, length) => sum + length, 0);
    if (inWords > own.length / 2) fonts.add(font);
  }
  return fonts;
}

/** The place of a sign in the runs. */
interface Place {
  run: number;
  at: number;
}

/**
 * Gives the words of TeX's bitmap fonts their ligatures back, as in "first" and "office". The renderer knows only their
 * codes, and takes some of these for blanks. Where what is drawn can't be told from the text, that stays as it is.
 */
export async function restoreLigatures(
  opened: PdfDocument,
  number: number,
  runs: readonly TextRun[],
  styles: PageText['styles'],
): Promise<void> {
  // Only fonts that are drawn by the page itself have no height.
  if (!runs.some(({ str, fontName }) => Number.isNaN(styles[fontName]?.ascent) && /\p{Ll}{2}/u.test(str))) return;
  const { normalizeUnicode } = await loadPdfLibrary();
  const page = await (await withoutPictures(opened)).getPage(number);
  const drawn = await drawnGlyphs(page);
  page.cleanup();
  const prose = proseFonts(drawn);
  if (prose.size === 0) return;

  const signs = runs.map(({ str }) => str.split(''));
  const sizeOf = ({ run }: Place) => Math.hypot(runs[run]!.transform[2], runs[run]!.transform[3]);
  const write = ({ run, at }: Place, text: (sign: string) => string) => {
    signs[run]![at] = text(signs[run]![at]!);
  };
  let last: { place: Place; glyph: DrawnGlyph } | undefined;
  let lost: DrawnGlyph[] = [];
  /** What the text has since the last sign: blanks, before and after the end of a line. */
  let blanks: { place: Place; isOnNextLine: boolean }[] = [];

  /** The signs of these glyphs with the gaps between them; those that the text has already are left out. */
  const textOf = (glyphs: DrawnGlyph[], size: number): string =>
    glyphs
      .map((one, at) => {
        const before = glyphs[at - 1];
        const gap = before && !continues(before, one, size) ? ' ' : '';
        if (!lost.includes(one)) return gap;
        return gap + (prose.has(one.font) ? SIGNS[one.str] : ' ');
      })
      .join('');
  /** Puts a text in the place of blanks, if there are any. */
  const fill = (text: string, isOnNextLine?: boolean): boolean => {
    const free = blanks.filter((blank) => isOnNextLine === undefined || blank.isOnNextLine === isOnNextLine);
    for (const [at, blank] of free.entries()) write(blank.place, () => (at === 0 ? text : ''));
    return free.length > 0;
  };
  /** Writes what a line ends with behind its last sign, and gives how much that was. */
  const endLine = (size: number): number => {
    const ending = lost.filter((one) => last && isBeside(last.glyph, one, size));
    const end = ending.at(-1);
    if (!last || !end) return 0;
    const text = textOf([last.glyph, ...ending], size);
    if (!fill(text, false)) {
      write(last.place, (sign) => sign + text);
      runs[last.place.run]!.width += end.x + end.width - last.glyph.x - last.glyph.width;
    }
    return ending.length;
  };
  /** Writes what was taken for blanks between the last sign and this one. */
  const restore = (place: Place, glyph: DrawnGlyph) => {
    const size = sizeOf(place);
    if (last && isBeside(last.glyph, glyph, size)) {
      const text = textOf([last.glyph, ...lost, glyph], size);
      if (!fill(text)) write(place, (sign) => text + sign);
      return;
    }
    const ending = endLine(size);
    const beginning = lost.slice(ending);
    if (beginning.length > 0) {
      const text = textOf([...beginning, glyph], size);
      const run = runs[place.run]!;
      if (!fill(text, true)) {
        write(place, (sign) => text + sign);
        const more = glyph.x - beginning[0]!.x;
        run.transform = run.transform.with(4, run.transform[4] - more);
        run.width += more;
      }
    }
  };

  let place: Place = { run: 0, at: 0 };
  let isOnNextLine = false;
  /** Finds a glyph in the text, and gives false where that goes on in another way. */
  const follow = (glyph: DrawnGlyph): boolean => {
    for (const sign of normalizeUnicode(glyph.str).replace(/\s/g, '')) {
      while (place.run < runs.length && !signs[place.run]![place.at]?.trim()) {
        if (place.at < signs[place.run]!.length) {
          blanks.push({ place, isOnNextLine });
          place = { run: place.run, at: place.at + 1 };
        } else {
          isOnNextLine ||= runs[place.run]!.hasEOL;
          place = { run: place.run + 1, at: 0 };
        }
      }
      if (signs[place.run]?.[place.at] !== sign) return false;
      if (prose.has(glyph.font)) write(place, () => SIGNS[sign] ?? sign);
      if (lost.length > 0) restore(place, glyph);
      last = { place, glyph };
      place = { run: place.run, at: place.at + 1 };
      lost = [];
      blanks = [];
      isOnNextLine = false;
    }
    return true;
  };
  for (const glyph of drawn) {
    if (LOST.test(glyph.str)) lost.push(glyph);
    else if (!follow(glyph)) break;
  }
  if (last) endLine(sizeOf(last.place));
  for (const [at, run] of runs.entries()) run.str = signs[at]!.join('');
}
