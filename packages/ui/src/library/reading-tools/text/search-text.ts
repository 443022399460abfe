import { pointedLetter } from '@lumivane/core/text';
import { atOnce } from '../../../kit/platform/index.ts';

/**
 * A text as it is searched: white space is one blank, and none stands between two Chinese characters, where lines
 * break anywhere. Pages and the text shown on them go through it alike, so that their hits have the same numbers.
 */
export interface SearchText {
  /** As written, but with accents and Korean syllables in one piece: some systems store them in parts. */
  text: string;
  /** In lower case, and as long as `text`. A hyphen that ended a line is a soft one here. */
  lower: string;
  /** For each character, where it stood in what was given, and where it ended. */
  at: Uint32Array;
  ends: Uint32Array;
}

/** A search stops at so many hits. */
export const MOST_HITS = 500;

const SOFT_HYPHEN = '\u00ad';
/** A letter with the parts that complete it. */
const IN_PARTS = /[\u1100-\u115f\ua960-\ua97c][\u1160-\u11a7\ud7b0-\ud7c6][\u11a8-\u11ff\ud7cb-\ud7fb]?|\P{M}\p{M}+/uy;
const LINE_END_HYPHEN = /(?<=[\p{L}\p{M}])[-\u2010\u00ad][^\S\n]*\n\s*(?=\p{L})/uy;
const BLANK = /\s/;
/** They only part letters of a word or join them, and many writers leave them out. */
const JOINERS = /[\u200c\u200d]/;
const CJK = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]/u;

/** Lower case that keeps every character's place: the few letters that would grow stay as they are. */
const lowerCase = (text: string): string => {
  const lower = text.toLowerCase();
  return lower.length === text.length
    ? lower
    : text.replace(/./gs, (sign) => (sign.toLowerCase().length === 1 ? sign.toLowerCase() : sign));
};

/** So many characters are read in one step. */
const STEP = 10_000;

export function* searchTextSteps(given: string): Generator<void, SearchText> {
  const hasParts = given.normalize('NFC') !== given;
  // A few letters become three in their normal form.
  const most = given.length * (hasParts ? 3 : 1);
  const at = new Uint32Array(most);
  const ends = new Uint32Array(most);
  const softHyphens = new Set<number>();
  const pieces: string[] = [];
  let signs: string[] = [];
  let length = 0;
  const add = (sign: string, start: number, end: number) => {
    signs.push(sign);
    for (let unit = 0; unit < sign.length; unit++) {
      at[length] = start;
      ends[length++] = end;
    }
  };
  let last = '';
  let blank = -1;
  let stepEnd = STEP;
  for (let index = 0; index < given.length; index++) {
    if (index > stepEnd) {
      stepEnd = index + STEP;
      pieces.push(signs.join(''));
      signs = [];
      yield;
    }
    const sign = given[index]!;
    if (JOINERS.test(sign)) continue;
    if (BLANK.test(sign)) {
      if (blank < 0) blank = index;
      continue;
    }
    if (blank >= 0 && last && !(CJK.test(last) && CJK.test(sign))) {
      add(' ', blank, index);
    }
    blank = -1;
    IN_PARTS.lastIndex = index;
    const parts = hasParts ? IN_PARTS.exec(given)?.[0] : undefined;
    const whole = parts?.normalize('NFC') ?? sign;
    const end = index + (parts?.length ?? 1);
    add(whole, index, end);
    last = whole.at(-1)!;
    index = end - 1;
    LINE_END_HYPHEN.lastIndex = index;
    if (LINE_END_HYPHEN.test(given)) {
      softHyphens.add(length - 1);
      index = LINE_END_HYPHEN.lastIndex - 1;
    }
  }
  const text = pieces.join('') + signs.join('');
  const lower = lowerCase(text).replace(/[-\u2010]/g, (_, place) => (softHyphens.has(place) ? SOFT_HYPHEN : '-'));
  return { text, lower, at: at.subarray(0, length), ends: ends.subarray(0, length) };
}

export const searchText = (given: string): SearchText => atOnce(searchTextSteps(given));

/** Latin and Greek letters by the one that they are without their accents, which many people leave out. */
function accentedLetters(): Map<string, string> {
  const letters = new Map([['е', 'её']]);
  for (const [first, last] of [
    [0xe0, 0x24f],
    [0x3ac, 0x3ce],
    [0x1e00, 0x1eff],
  ] as const)
    for (let code = first; code <= last; code++) {
      const letter = String.fromCharCode(code);
      const plain = letter.normalize('NFD')[0]!;
      if (plain !== letter && letter.toLowerCase() === letter)
        letters.set(plain, (letters.get(plain) ?? plain) + letter);
    }
  return letters;
}
const ACCENTED = accentedLetters();

/** German letters as keyboards without them write them. */
const WRITTEN_OUT: Record<string, string> = { ae: 'ä', oe: 'ö', ue: 'ü', ss: 'ß' };

/** Quotation marks and apostrophes, of which keyboards have one each. */
const QUOTES = ['"“”„״', "'‘’׳"];

function patternOf(sign: string): string {
  const letter = WRITTEN_OUT[sign];
  if (letter) return `(?:${Array.from(sign, patternOf).join(`${SOFT_HYPHEN}?`)}|${letter})`;
  if (sign === '-') return `[-${SOFT_HYPHEN}]`;
  const pointed = pointedLetter(sign);
  if (pointed) return pointed;
  const quotes = QUOTES.find((kind) => kind.includes(sign));
  if (quotes) return `[${quotes}]`;
  const letters = ACCENTED.get(sign);
  return letters ? `[${letters}]` : sign.replace(/[\\^$.*+?()[\]{}|]/, '\\$&');
}

/**
 * Where a query stands in a text, without overlaps, also with accents that the query lacks. A soft hyphen is passed over,
 * or taken for a hyphen of the query.
 */
export function* occurrences(lower: string, query: string): Generator<[start: number, end: number]> {
  if (!query) return;
  const signs = (query.match(/ss|[aou]e|./gsu) ?? []).map(patternOf);
  for (const { index, 0: found } of lower.matchAll(new RegExp(signs.join(`${SOFT_HYPHEN}?`), 'g')))
    yield [index, index + found.length];
}

/** What a typed query looks for; empty when it looks for nothing. */
export const searchedFor = (query: string): string => searchText(query).lower;
