/** A text reduced to what a quotation keeps of it. */
export interface Normalised {
  norm: string;
  /** For each character of `norm`, the index of the character it came from. */
  at: Uint32Array;
}

const KEPT = /[\p{L}\p{N}]/u;
const PLAIN = /^[a-z0-9\u4e00-\u9fff]$/;

/**
 * Drops white space, punctuation, signs and accents and evens out letter forms: line breaks, hyphens, quotation marks
 * and ligatures seldom survive on the way from a page into a quotation.
 */
export function normalise(text: string): Normalised {
  const at: number[] = [];
  let norm = '';
  let index = 0;
  for (const sign of text) {
    const letters = PLAIN.test(sign) ? sign : sign.normalize('NFKD').toLowerCase();
    for (const letter of letters) {
      if (!KEPT.test(letter)) continue;
      norm += letter;
      for (let unit = 0; unit < letter.length; unit++) at.push(index);
    }
    index += sign.length;
  }
  return { norm, at: Uint32Array.from(at) };
}

/** Shorter quotations, normalised, are never looked for. */
export const SHORTEST_QUOTE = 4;

const MARKUP = /<\/?[a-z]+\d?(?:\s[^<>]*)?>|\\(?:begin|end)\{[^}]*\}|\\[a-z]+/gi;
const ELLIPSIS = /…+|\.{3,}/;

/** What of a quotation can stand in the source: no markup, and of a shortened one its longest piece. */
export const cleanQuote = (quote: string): string =>
  quote
    .replace(MARKUP, ' ')
    .replace(/!?\[([^\]]*)\]\([^)\s]*\)/g, '$1')
    .split(ELLIPSIS)
    .reduce((longest, piece) => (piece.length > longest.length ? piece : longest));
