import { fontOf } from './drawn-glyphs.ts';
import type { PdfDocument } from './open.ts';
import type { PageText, TextRun } from './page-text.ts';
import { textWidth } from './text-width.ts';

/** The share of an item's width that lies before its character `k`, as its letters are in a font family. */
export function glyphOffset({ str, family }: { str: string; family: string }, k: number): number {
  if (k <= 0) return 0;
  if (k >= str.length) return 1;
  const whole = textWidth(family, str);
  return whole === 0 ? k / str.length : textWidth(family, str.slice(0, k)) / whole;
}

/** Names of the documents' own fonts that can be measured: the renderer loads them with the pages that it draws. */
export const loadedFonts = (): ReadonlySet<string> =>
  new Set([...(document.fonts ?? [])].filter(({ status }) => status === 'loaded').map(({ family }) => family));

const blanksIn = (text: string): number => text.split(' ').length - 1;

/**
 * The share of a run's width that lies before its character `k`. Measured in the run's own font, which also tells by
 * how much the blanks of a justified line were widened; until that is loaded, in the one that stands in for it.
 */
function runOffset(run: TextRun, styles: PageText['styles'], own: ReadonlySet<string>, k: number): number {
  const { str, width, transform, fontName } = run;
  const standIn = styles[fontName]?.fontFamily || 'serif';
  const family = own.has(fontName) ? `"${fontName}", ${standIn}` : standIn;
  const size = Math.hypot(transform[0], transform[1]);
  const natural = textWidth(family, str) * size;
  const blanks = blanksIn(str);
  const spare = width - natural;
  if (k <= 0 || k >= str.length || !own.has(fontName) || blanks === 0 || Math.abs(spare) > natural / 2)
    return glyphOffset({ str, family }, k);
  const before = str.slice(0, k);
  return (textWidth(family, before) * size + (spare * blanksIn(before)) / blanks) / width;
}

/** The shares of a run's width from its left end between which its characters `first` to `last` lie. */
export function runExtent(
  run: TextRun,
  styles: PageText['styles'],
  own: ReadonlySet<string>,
  first: number,
  last: number,
): [from: number, to: number] {
  const [start, end] = [first, last + 1].map((k) => runOffset(run, styles, own, k)) as [number, number];
  return run.dir === 'rtl' ? [1 - end, 1 - start] : [start, end];
}

/** Farther off, a word would visibly not be under its picture; in shares of the font's size. */
const OFF = 0.15;
const WORD_EDGE = /(?<=\S)(?= )|(?<= )(?=\S)/;

const sum = (values: number[]): number => values.reduce((total, value) => total + value, 0);

/** Cuts a run into words and blanks when the font that stands in for its own would put them elsewhere. */
export function cutIntoWords(run: TextRun, styles: PageText['styles'], own: ReadonlySet<string>): TextRun[] {
  const { str, width, transform, fontName, dir } = run;
  const blanks = blanksIn(str);
  if (!own.has(fontName) || dir !== 'ltr' || blanks === 0) return [run];
  const [a = 1, b = 0, c = 0, d = 1, e = 0, f = 0] = transform as number[];
  const standIn = styles[fontName]?.fontFamily || 'serif';
  const along = Math.hypot(a, b) || 1;
  const words = str.split(WORD_EDGE);
  const natural = words.map((word) => textWidth(`"${fontName}", ${standIn}`, word) * along);
  const spare = width - sum(natural);
  if (Math.abs(spare) > width / 3) return [run];
  const widths = natural.map((room, index) => room + (spare * blanksIn(words[index]!)) / blanks);
  const shown = words.map((word) => textWidth(standIn, word));
  const stretch = width / sum(shown);

  let [from, shownFrom, off] = [0, 0, 0];
  const cut = words.map((word, index): TextRun => {
    off = Math.max(off, Math.abs(from - shownFrom));
    const place = [a, b, c, d, e + (a / along) * from, f + (b / along) * from];
    from += widths[index]!;
    shownFrom += shown[index]! * stretch;
    const hasEOL = run.hasEOL && index === words.length - 1;
    return { ...run, str: word, transform: place, width: widths[index]!, hasEOL };
  });
  return off < OFF * Math.hypot(c, d) ? [run] : cut;
}

const LONGEST_WAIT = 2000;

/** Has fonts of a page loaded, also when nobody looks at it. What fails is measured in the fonts that stand in. */
export async function loadPageFonts(opened: PdfDocument, number: number, names: Set<string>): Promise<void> {
  const missing = names.difference(loadedFonts());
  if (missing.size === 0) return;
  const { promise, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, LONGEST_WAIT);
  const load = async () => {
    const page = await opened.getPage(number);
    await page.getOperatorList();
    await Promise.all([...missing].map((name) => fontOf(page, name)));
  };
  load().then(resolve, () => resolve());
  await promise;
  clearTimeout(timer);
}
