/*
 * Gathers items into rows, cuts rows at wide gaps, and turns a run of items into a line with its
 * extent, text and characters, which can then be judged as display formula, bullet or numbered
 * entry. Rows come out sorted from left to right, an order that the cutting relies on. The
 * characters of a line give both its plain text and the markup from which its share of formulas is
 * measured.
 */
import { endOf, nodesOf } from './formulas.ts';
import { byLeft, dominantSize, leftOf, type TextItem } from './items.ts';
import { PLACEHOLDER, plainText, writeMarkup } from './markup.ts';
import type { FormulaNode } from './tex.ts';

export interface Line {
  items: TextItem[];
  x0: number;
  x1: number;
  base: number;
  fs: number;
  top: number;
  bottom: number;
  text: string;
  chars: FormulaNode[];
  bold: boolean;
  row: number;
}

export interface LineClass {
  display: boolean;
  bullet: boolean;
  numbered: boolean;
  /** Letters outside formulas. */
  proseLetters: number;
  /** The share of the characters that stand in formulas. */
  mathShare: number;
}

export const BULLET = /^\s*[•◦▪■□●○‣∙·∗*–—-][ \u2003]/;
/**
 * A blank must follow the mark, and the text is trimmed before the test, so neither “3.5 m” nor a
 * lone “(3)” counts.
 */
const NUMBERED = /^(?:\(?(?:\d{1,2}|[a-z])[.)]|\(?[ivx]+\)|[A-Z]\d*:|[①-⑳])\s/;
const NEVER_DISPLAY = /^\s*(?:•|(?:Figure|Fig\.|Table|Algorithm)\s*\d)/;

/**
 * The pattern needs the `g` flag: without it `match` gives one match and its groups, not every
 * match.
 */
export const countOf = (text: string, pattern: RegExp): number => text.match(pattern)?.length ?? 0;

/** Items whose baselines lie within `slack` ems of one another, from top to bottom and in each from left to right. */
export function groupRows(items: TextItem[], slack = 0.5): TextItem[][] {
  const rows: TextItem[][] = [];
  for (const item of items.toSorted((one, other) => one.base - other.base)) {
    const row = rows.at(-1);
    // Measured from the row's topmost item, so that a row can't drift downward: at size 10, bases
    // 0 and 4 share a row, but 8 opens the next.
    if (row && item.base - row[0]!.base <= slack * Math.min(item.fs, row[0]!.fs)) row.push(item);
    else rows.push([item]);
  }
  return rows.map((row) => row.sort(byLeft));
}

/** Cuts a row wherever a gap is at least `gap` wide. */
export function splitAtGaps(row: TextItem[], gap: number): TextItem[][] {
  const runs: TextItem[][] = [];
  let end = -Infinity;
  for (const item of row) {
    if (item.x0 - end >= gap) runs.push([]);
    runs.at(-1)!.push(item);
    // A short item may lie within the reach of a wider one or its scripts, so the farthest end
    // counts.
    end = Math.max(end, endOf(item));
  }
  return runs;
}

const withParts = (item: TextItem): TextItem[] => [
  item,
  ...[item.hi, item.lo, item.under, item.frac?.n, item.frac?.d].flatMap((parts = []) => parts.flatMap(withParts)),
];

export function buildLine(items: TextItem[], row: number, bodySize: number): Line {
  const plain = items.filter(({ big, frac, fs }) => !big && !frac && fs >= 0.85 * bodySize);
  const measured = plain.length > 0 ? plain : items;
  const fs = dominantSize(measured);
  // `fs` is rounded to a tenth, so an item of 9.96 has to match 10.
  const bases = measured.filter((item) => Math.abs(item.fs - fs) <= 0.051).map(({ base }) => base);
  const base = bases.sort((one, other) => one - other)[bases.length >> 1]!;
  const parts = items.flatMap(withParts);
  const chars = nodesOf(items);
  const length = (some: TextItem[]) => some.reduce((sum, { str }) => sum + str.length, 0);
  return {
    ...{ items, row, fs, base, chars },
    x0: leftOf(items),
    x1: Math.max(...items.map(endOf)),
    top: Math.min(...parts.map((part) => (part.big ? part.big.top - 0.1 * part.fs : part.base - 0.8 * part.fs))),
    bottom: Math.max(...parts.map((part) => part.big?.bottom ?? part.base + 0.25 * part.fs)),
    text: plainText(chars),
    bold: length(items.filter(({ font }) => font.bold)) > 0.6 * length(items),
  };
}

/** What kind of line it is, in a column from `left` to `right`. */
export function classifyLine(
  line: Line,
  previous: Line | undefined,
  next: Line | undefined,
  left: number,
  right: number,
): LineClass {
  const { x0, x1, fs, text } = line;
  const written = writeMarkup(line.chars);
  const prose = written.text.replace(PLACEHOLDER, ' ');
  const proseLetters = countOf(prose, /\p{L}/gu);
  // With 20 visible characters in the text and 5 left outside formulas, this gives 0.75.
  const mathShare = Math.max(0, 1 - countOf(prose, /\S/gu) / Math.max(1, countOf(text, /\S/gu)));
  const width = right - left;
  const centred =
    Math.abs(x0 + x1 - left - right) / 2 <= 0.05 * width &&
    x0 > left + 2 * fs &&
    x1 - x0 < 0.7 * width &&
    [previous, next].every((other) => !other || Math.abs(other.x0 - x0) > fs);
  const isMostlyMath = mathShare >= 0.6 && proseLetters <= 12;
  const standsApart = (isMostlyMath && x0 > left + 1.5 * fs) || (centred && mathShare >= 0.4);
  return {
    display: !NEVER_DISPLAY.test(text) && written.tex.length > 0 && standsApart,
    bullet: BULLET.test(text),
    numbered: NUMBERED.test(text.trim()),
    proseLetters,
    mathShare,
  };
}
