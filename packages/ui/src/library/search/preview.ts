import { tx } from '@lumivane/core/i18n';
import { withoutInlineMarks } from '@lumivane/core/text';

/** Formulas and code, whose signs are their own. */
const literal = /\$\$[\s\S]+?\$\$|(?<![\\$])\$(?![\s$])[^$\n]*?[^\s$\\]\$(?!\d)|(?<!`)`([^`\n]+)`(?!`)/g;

/** Signs without words, and what stands in their place. */
const signs: [RegExp, string][] = [
  // The properties at the head of a note.
  [/^---\n(?=[\w-]+:)[\s\S]*?(?:\n(?:---|\.\.\.)(?=\n|$)|$)/, ''],
  // Fences of code, rules, and the line below a table's head.
  [/^[ \t>]*(?:(?:```|~~~)[^`\n]*|[-=*_:| \t]*(?:--|==|\*\*\*|___)[-=*_:| \t]*)$/gm, ''],
  [/^[ \t]*(?:(?:>|#{1,6}(?=\s)|[-+*](?=\s)|\[[ x]\](?=\s)|\[!\w+\][-+]?)[ \t]*)+/gim, ''],
  [/\[\^[^\]\s]+\]:?/g, ''],
  [/(?<!!)\[\[(?:[^[\]|]+\|)?([^[\]|]+)\]\]/g, '$1'],
  [/(?<!!)\[([^[\]\n]+)\](?:\([^()\n]*\)|\[[^[\]\n]*\])/g, '$1'],
  [/<!--[\s\S]*?-->|<\/?[a-z][a-z\d]*(?:\s[^<>\n]*)?\/?>/gi, ''],
  [/(?<=^…?)[ \t]*\|[ \t]*|[ \t]*\|[ \t]*$/gm, ''],
  [/[ \t]+\|[ \t]+/g, ' · '],
];
/** Formatting that begins or ends outside of the preview. */
const halves = /(?<![a-z\d])(?:\*{2,3}|~~|==)(?=\S)|(?<=\S)(?:\*{2,3}|~~|==)(?![a-z\d])|(?<![^\s…(])\*(?=[^\s*])/gi;

/** Markdown as it reads: its words, and its formulas as they are written. */
export function readableText(markdown: string): string {
  const kept: string[] = [];
  let text = markdown.replace(literal, (whole, code) => `\ue000${kept.push(code ?? whole) - 1}\ue001`);
  for (const [sign, words] of signs) text = text.replace(sign, words);
  return withoutInlineMarks(text)
    .replace(halves, '')
    .replace(/^…[\s,.:;!?，。：；！？·]+/, '…')
    .replace(/\\([!-#%-/:-@[-`{-~])/g, '$1')
    .replace(/\ue000(\d+)\ue001/g, (_, at) => kept[at]!);
}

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
