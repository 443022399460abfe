import { loadPdfLibrary, type PdfPage } from '../document/open.ts';
import { onPage, type PageText, type TextRun } from '../document/page-text.ts';
import { type FontRecord, MATH_SIGN } from './fonts.ts';
import { decodeFontGlyphs, glyphCode, hangingDepth } from './glyphs.ts';

/** A run of one font on one baseline, in page units with y growing downward. */
export interface TextItem {
  str: string;
  x0: number;
  x1: number;
  fs: number;
  base: number;
  font: FontRecord;
  math: boolean;
  /** A large operator or delimiter, and how far it reaches. */
  big?: { top: number; bottom: number };
  frac?: { n: TextItem[]; d: TextItem[] };
  under?: TextItem[];
  hi?: TextItem[];
  lo?: TextItem[];
}

/** A thin horizontal line, such as that of a fraction. */
export interface Rule {
  x0: number;
  x1: number;
  y: number;
}

/** How far the axis of a formula lies above its baseline, in ems. */
export const AXIS = 0.25;

const SPACING_ACCENTS = '´ˆ˜¯˘˙¨˚ˇ';
const COMBINING = '\u0301\u0302\u0303\u0304\u0306\u0307\u0308\u030a\u030c';
const combining = (accent: string): string => COMBINING[SPACING_ACCENTS.indexOf(accent)] ?? accent;
const ACCENT_BEFORE = new RegExp(`([${SPACING_ACCENTS}])((?![${SPACING_ACCENTS}])\\p{L})`, 'gu');
const ACCENT_AT_END = new RegExp(`(?:[${SPACING_ACCENTS}]|(?<=^| )\\p{M})$`, 'u');

function readable(font: FontRecord, raw: string): string {
  return decodeFontGlyphs(font, raw)
    .replace(/\p{Cc}/gu, '')
    .replace(ACCENT_BEFORE, (_, accent, letter) => (letter.replace('ı', 'i') + combining(accent)).normalize());
}

function itemsOf(text: PageText, run: TextRun, font: FontRecord): TextItem[] {
  const [alongX, alongY, upX, upY, x, y] = run.transform;
  const start = onPage(text, x, y);
  const ahead = onPage(text, x + alongX, y + alongY);
  const fs = Math.hypot(upX, upY);
  // What is turned, such as a stamp in the margin, belongs to no line.
  if (!fs || (ahead.x - start.x) * text.width <= 5 * Math.abs(ahead.y - start.y) * text.height) return [];
  const [x0, base] = [start.x * text.width, start.y * text.height];
  const itemAt = (str: string, from: number, width: number): TextItem => {
    const math = font.math === true || (font.math === 'item' && MATH_SIGN.test(str) && !/\p{L}{3}/u.test(str));
    return { str, x0: from, x1: from + width, fs, base, font, math };
  };
  if (!font.ex && !(font.sy && readable(font, run.str) === '√')) {
    const item = itemAt(readable(font, run.str), x0, run.width);
    // TeX takes the bold letters of formulas from its text font.
    if (/CMBX/.test(font.name) && /^[A-Za-z]$/.test(item.str))
      return [{ ...item, math: true, font: { ...font, alph: 'bf' } }];
    if (/^[∑∏∫∬∮⋃⋂√]$/.test(item.str)) item.big = { top: base - 0.9 * fs, bottom: base + 0.4 * fs };
    return [item];
  }
  // These glyphs hang from their baseline, with their middle on the axis.
  const glyphs = [...run.str.replaceAll(' ', '')];
  const width = run.width / glyphs.length;
  return glyphs.map((glyph, at) => {
    const item = itemAt(readable(font, glyph), x0 + at * width, width);
    if (/\p{M}/u.test(item.str)) return item;
    const code = font.undecoded ? glyphCode(font, glyph) : undefined;
    const depth = fs * (font.ex ? hangingDepth(item.str, code, width / fs) : 1);
    return { ...item, base: base + depth / 2 + AXIS * fs, big: { top: base, bottom: base + depth } };
  });
}

/** The renderer gives the arrow of a vector no width, and so puts the letter that is drawn with it too far left. */
function widenArrows(items: TextItem[]): void {
  items.forEach((arrow, at) => {
    if (arrow.str !== '\u20d7' || arrow.x1 > arrow.x0) return;
    const [letter, width] = [items[at + 1], arrow.fs / 2];
    arrow.x1 += width;
    if (letter && letter.x0 < arrow.x0 - width / 2)
      Object.assign(letter, { x0: letter.x0 + width, x1: letter.x1 + width });
  });
}

/** Moves accents that are drawn by themselves onto the characters under them. */
function placeAccents(items: TextItem[]): void {
  for (const item of items) {
    const [accent] = item.str.match(ACCENT_AT_END) ?? [];
    if (!accent) continue;
    const { fs, base, x1 } = item;
    const isAlone = item.str.trim() === accent;
    const middle = !isAlone ? x1 - fs / 4 : accent === '\u0338' ? item.x0 + fs / 3 : (item.x0 + x1) / 2;
    const isUnder = (other: TextItem) =>
      other !== item && other.x0 <= middle && other.x1 >= middle && Math.abs(other.base - base - 0.2 * fs) < 0.4 * fs;
    const host = items.find((other) => other.str.trim() && isUnder(other));
    if (!host) continue;
    const characters = host.str.match(/\P{M}\p{M}*/gu) ?? [];
    const at = Math.floor(((middle - host.x0) / (host.x1 - host.x0 || 1)) * characters.length);
    const index = Math.min(at, characters.length - 1);
    characters[index] = characters[index]!.replace('ı', 'i') + combining(accent);
    host.str = characters.join('');
    host.math ||= item.math;
    item.str = item.str.slice(0, -1);
    item.x1 = Math.max(item.x0, host.math || item.str.endsWith(' ') ? x1 - fs / 2 : host.x0);
  }
}

/** The upright text of a page, decoded. */
export function readItems(text: PageText, fonts: Map<string, FontRecord>): TextItem[] {
  const items = text.runs.flatMap((run) => (run.str.trim() ? itemsOf(text, run, fonts.get(run.fontName)!) : []));
  widenArrows(items);
  placeAccents(items);
  return items.filter(({ str }) => str.trim());
}

const THICKEST = 1.5;

/** The horizontal rules that a page draws. */
export async function readRules(page: PdfPage, { toPage }: PageText): Promise<Rule[]> {
  const [{ OPS, Util }, { fnArray, argsArray }] = await Promise.all([loadPdfLibrary(), page.getOperatorList()]);
  const rules: Rule[] = [];
  const saved: number[][] = [];
  let matrix = [...toPage];
  const add = ([left = 0, top = 0, right = 0, bottom = 0]: Iterable<number>) => {
    const [a = 1, b = 0, c = 0, d = 1, e = 0, f = 0] = matrix;
    const xs = [a * left + c * top + e, a * right + c * bottom + e];
    const [y0, y1] = [b * left + d * top + f, b * right + d * bottom + f];
    const [x0, x1] = [Math.min(...xs), Math.max(...xs)];
    if (Math.abs(y1 - y0) < THICKEST && x1 - x0 > THICKEST) rules.push({ x0, x1, y: (y0 + y1) / 2 });
  };
  fnArray.forEach((operation, at) => {
    const args = argsArray[at];
    if (operation === OPS.save || operation === OPS.paintFormXObjectBegin) saved.push(matrix);
    if (operation === OPS.restore || operation === OPS.paintFormXObjectEnd) matrix = saved.pop() ?? matrix;
    else if (operation === OPS.transform) matrix = Util.transform(matrix, args);
    else if (operation === OPS.paintFormXObjectBegin && args[0]) matrix = Util.transform(matrix, args[0]);
    else if (operation === OPS.constructPath && args[2]) add(args[2]);
    else if (operation === OPS.paintSolidColorImageMask) add([0, 0, 1, 1]);
  });
  return rules;
}

export const leftOf = (all: { x0: number }[]): number => Math.min(...all.map(({ x0 }) => x0));
export const rightOf = (all: { x1: number }[]): number => Math.max(...all.map(({ x1 }) => x1));
export const byLeft = (one: { x0: number }, other: { x0: number }): number => one.x0 - other.x0;

/** The size that most characters have, to a tenth. */
export function dominantSize(items: TextItem[]): number {
  const lengths = new Map<number, number>();
  for (const { fs, str } of items) {
    const size = Math.round(fs * 10) / 10;
    lengths.set(size, (lengths.get(size) ?? 0) + str.length);
  }
  return [...lengths].sort(([, one], [, other]) => other - one)[0]?.[0] ?? 0;
}
