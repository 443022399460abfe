import { tx } from '@lumivane/core/i18n';

/** One line that never ends inside a formula. */
export function previewText(text: string, limit = 160): string {
  const line = text
    .replace(/!\[[^[\]]*\]\([^()]*\)/g, tx('[图片]'))
    .replace(/\s+/g, ' ')
    .trim();
  if (line.length <= limit) return line;
  let cut = line.slice(0, limit);
  for (const delimiter of [/\$\$/g, /(?<![\\$])\$(?!\$)/g]) {
    const found = [...cut.matchAll(delimiter)];
    if (found.length % 2 === 1) cut = cut.slice(0, found.at(-1)!.index);
  }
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
