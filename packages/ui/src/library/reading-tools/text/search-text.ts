/**
 * A text as it is searched: white space is one blank, and none stands between two Chinese characters, where lines
 * break anywhere. Pages and the text shown on them go through it alike, so that their hits have the same numbers.
 */
export interface SearchText {
  /** As written. */
  text: string;
  /** In lower case, and as long as `text`. */
  lower: string;
  /** For each character, where it stood in what was given. */
  at: number[];
}

const BLANK = /\s/;
const CJK = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]/u;

/** Lower case that keeps every character's place: the few letters that would grow stay as they are. */
const lowerCase = (text: string): string => {
  const lower = text.toLowerCase();
  return lower.length === text.length
    ? lower
    : text.replace(/./gs, (sign) => (sign.toLowerCase().length === 1 ? sign.toLowerCase() : sign));
};

export function searchText(given: string): SearchText {
  const at: number[] = [];
  let text = '';
  let last = '';
  let blank = -1;
  for (let index = 0; index < given.length; index++) {
    const sign = given[index]!;
    if (BLANK.test(sign)) {
      if (blank < 0) blank = index;
      continue;
    }
    if (blank >= 0 && last && !(CJK.test(last) && CJK.test(sign))) {
      text += ' ';
      at.push(blank);
    }
    blank = -1;
    text += sign;
    last = sign;
    at.push(index);
  }
  return { text, lower: lowerCase(text), at };
}

/** Where a query stands in a text, without overlaps. */
export function* occurrences(lower: string, query: string): Generator<number> {
  for (let at = lower.indexOf(query); query && at >= 0; at = lower.indexOf(query, at + query.length)) yield at;
}

/** What a typed query looks for; empty when it looks for nothing. */
export const searchedFor = (query: string): string => searchText(query).lower;
