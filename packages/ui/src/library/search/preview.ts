import { tx } from '@lumivane/core/i18n';

/** One line that never ends inside a formula. */
export function previewText(text: string, limit = 160): string {
  const line = text
    .replace(/!\[[^[\]]*\]\([^()]*\)/g, tx('[图片]'))
    .replace(/\s+/g, ' ')
    .trim();
  let cut = line.slice(0, limit);
  for (const delimiter of [/\$\$/g, /(?<![\\$])\$(?!\$)/g]) {
    const found = [...cut.matchAll(delimiter)];
    const last = found.length % 2 === 1 ? found.at(-1)!.index : cut.length;
    // The text itself may have been cut already, and a price is no formula.
    if (line.length > limit || /[\\^_{]/.test(cut.slice(last))) cut = cut.slice(0, last);
  }
  if (cut === line) return line;
  return `${cut.replace(/[\ud800-\udbff]$/, '').trimEnd()}…`;
}

const QUOTE_LENGTH = 80;

/** The stretches of a preview that can be found again in the source as it is shown. */
export const piecesOfPreview = (preview: string): string[] =>
  preview
    .split(/\$\$[\s\S]*?\$\$|\$[^$\n]*\$|`[^`\n]*`|!\[[^[\]]*\]\([^()]*\)|\n/)
    .map((piece) =>
      piece
        .replace(/^…?\s*(?:(?:#{1,6}|>+|[-+*]|\d+[.)])\s+)*/, '')
        .replace(/\[([^[\]]*)\](?:\([^)]*\)?|\[[a-z][^\]]+\])/gi, '$1')
        .replace(/[*_`>#|]/g, '')
        .trim()
        .slice(0, QUOTE_LENGTH),
    )
    .filter(Boolean);

/** The stretch to look for: the one with the query's words, else the first that is long enough to tell its place. */
export function quoteOfPreview(preview: string, words?: RegExp | null): string {
  const pieces = piecesOfPreview(preview);
  const withWords = words && pieces.find((piece) => piece.length >= 4 && piece.search(words) >= 0);
  const longest = pieces.reduce((a, b) => (b.length > a.length ? b : a), '');
  return withWords || (pieces.find((piece) => piece.length >= 12) ?? longest);
}
