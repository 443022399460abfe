/**
 * Strips markdown and TeX markup by successive replacements whose order counts: images go first,
 * or the link pattern would leave `!alt` of them.
 */
const UNSEEN = /!\[[^[\]]*\]\([^()]*\)|<!--(?:(?!<!--)[\s\S])*?-->/g;
const WRAPPING = /\\(?:text\w*|math\w+|operatorname|boldsymbol|emph)\{([^{}]*)\}|\[([^[\]\n]*)\]\([^()\n]*\)/g;
const MARKS = /\\(?:left|right|quad|qquad|displaystyle)\b|\\(?:begin|end)\{\w+\*?\}|<\/?[a-z][^<>\n]*>/g;

/** Markdown without its markup: what of it is text. */
export function plainText(markdown: string): string {
  let text = markdown.replace(UNSEEN, ' ').replace(/\$\$|\\[[\]()]|(?<!\\)\$/g, ' ');
  // A pass unwraps only the innermost commands and links, so `\textbf{a \emph{b}}` takes two; with
  // four levels, the outermost stays.
  for (let pass = 0; pass < 3; pass++) text = text.replace(WRAPPING, '$1$2');
  return text
    .replace(MARKS, ' ')
    .replace(/\\\\(?=\s|$)|\\[,;:! ]|&(?=\s)/g, ' ')
    .replace(/^[ \t]*(?:#{1,6}|>+)[ \t]*/gm, '')
    .replace(/\*\*|`+/g, '')
    .replace(/[ \t]+/g, ' ')
    .replace(/\n{2,}/g, '\n')
    .trim();
}
