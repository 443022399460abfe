import { withoutInlineMarks } from './inline-marks.ts';

export const FORMULA = /\$\$[\s\S]+?\$\$|(?<![\\$])\$(?![\s$])[^$\n]*?[^\s$\\]\$(?!\d)/g;

/** Formulas and code, whose signs are their own. */
const literal = new RegExp(`${FORMULA.source}|${/(?<!`)`([^`\n]+)`(?!`)/.source}`, 'g');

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
  if (!/[*_`#$>|[<~=\\]|^\s*[-+]/m.test(markdown)) return markdown;
  const kept: string[] = [];
  let text = markdown.replace(literal, (whole, code) => `\ue000${kept.push(code ?? whole) - 1}\ue001`);
  for (const [sign, words] of signs) text = text.replace(sign, words);
  return withoutInlineMarks(text)
    .replace(halves, '')
    .replace(/^…[\s,.:;!?，。：；！？·]+/, '…')
    .replace(/\\([!-#%-/:-@[-`{-~])/g, '$1')
    .replace(/\ue000(\d+)\ue001/g, (_, at) => kept[at]!);
}
