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

/** A stretch of a preview that can be found again in the source as it is shown. */
export function quoteOfPreview(preview: string): string {
  const pieces = preview.split(/\$\$[\s\S]*?\$\$|\$[^$\n]*\$|`[^`\n]*`|!\[[^[\]]*\]\([^()]*\)|\n/).map((piece) =>
    piece
      .replace(/^…?\s*(?:(?:#{1,6}|>+|[-+*]|\d+[.)])\s+)*/, '')
      .replace(/[*_`>#|]/g, '')
      .trim(),
  );
  const longest = pieces.reduce((a, b) => (b.length > a.length ? b : a));
  return (pieces.find((piece) => piece.length >= 12) ?? longest).slice(0, 80);
}
