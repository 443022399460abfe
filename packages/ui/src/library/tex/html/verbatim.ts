/*
 * Takes out of a TeX source what later steps must not read as TeX. `takeLiterals` walks the source
 * from match to match, copies the text between them and puts in a marker from `block` or `inline`,
 * a rewritten command or nothing. `listing` builds the HTML of a code environment, and
 * `endOfSkipped` finds where an `\iffalse` passage ends.
 */
import { escapeHtml } from '../../../kit/typeset/index.ts';
import type { TexContext } from './context.ts';
import { readGroup, readOption } from './groups.ts';
import { attribute, block, inline } from './markers.ts';

/**
 * The alternative `\\.` must stand before the comment's, so that `\%` is used up as a pair and
 * starts no comment. A comment takes its line break and the next line's indentation with it,
 * unless that next line is blank: then the break stays and still ends the paragraph.
 */
const LITERAL =
  /\\begin\s*\{([Vv]erbatim\*?|lstlisting|minted|alltt|comment|filecontents\*?)\}|\\(?:verb\*?|lstinline(?:\[[^\]\n]*\])?)([^a-zA-Z\s*])|\\(url|href)\s*\{([^{}\n]*)\}|\\(iffalse)(?![a-zA-Z])|\\.|%.*(?:\n[ \t]*(?=\S)|(?=\n)|$)/g;

function listing(name: string, content: string): string {
  const option = content.startsWith('[') ? readOption(content, 0) : null;
  const argument = name === 'minted' ? readGroup(content, option?.end ?? 0) : null;
  // The argument of `minted` wins over the option; `language={[LaTeX]TeX}` gives `TeX`, without
  // its dialect.
  const language = argument?.text ?? /language\s*=\s*\{?(?:\[[^\]]*\])?([\w+#-]+)/.exec(option?.text ?? '')?.[1];
  const code = content.slice((argument ?? option)?.end).replace(/^[ \t]*\n/, '');
  const marked = attribute(language?.toLowerCase() || 'plaintext');
  return `<pre data-lang="${marked}"><code>${escapeHtml(code.trimEnd())}</code></pre>`;
}

/** Where the text goes on behind `\iffalse`, with which whole passages are commented out; -1 when it never does. */
function endOfSkipped(source: string, at: number): number {
  // `\iff` is a relation sign and opens nothing. Comments are matched so that a `\fi` inside them
  // does not count.
  const tokens = /\\(?:(if(?!f(?![a-zA-Z]))[a-zA-Z@]*)|(else|fi)(?![a-zA-Z@])|.)|%.*/g;
  tokens.lastIndex = at;
  let depth = 0;
  for (let found = tokens.exec(source); found; found = tokens.exec(source)) {
    const [, opens, closes] = found;
    // An `\else` at this depth ends the passage too, since the branch behind it is live text.
    if (closes && depth === 0) return tokens.lastIndex;
    if (opens) depth++;
    else if (closes === 'fi') depth--;
  }
  return -1;
}

/**
 * Sets aside what is to be taken literally (listings, `\verb`, addresses) and removes the comments. Both happen in one
 * pass, since either may stand inside the other.
 */
export function takeLiterals(source: string, context: TexContext): string {
  // A copy has its own `lastIndex`, which the loop moves by hand.
  const tokens = new RegExp(LITERAL);
  // Names whose end was not found, so that the rest of the source is not searched again at each
  // further opening.
  const endless = new Set<string>();
  let [result, at] = ['', 0];
  for (let found = tokens.exec(source); found; found = tokens.exec(source)) {
    const [token, environment, delimiter, link, address = '', skips] = found;
    const after = tokens.lastIndex;
    let [written, end] = [token.startsWith('%') ? '' : token, after];
    if (environment && !endless.has(environment)) {
      const closing = `\\end{${environment}}`;
      const close = source.indexOf(closing, after);
      if (close < 0) endless.add(environment);
      else {
        const isShown = !/^(?:comment|filecontents)/.test(environment);
        written = isShown ? block(context, listing(environment, source.slice(after, close))) : '';
        end = close + closing.length;
      }
    } else if (delimiter) {
      const line = source.slice(after, after + 1000).split('\n', 1)[0] ?? '';
      const length = line.indexOf(delimiter === '{' ? '}' : delimiter);
      if (length >= 0) {
        written = inline(context, `<code>${escapeHtml(line.slice(0, length))}</code>`);
        end = after + length + 1;
      }
    } else if (skips && !endless.has(skips)) {
      const close = endOfSkipped(source, after);
      if (close < 0) endless.add(skips);
      else [written, end] = [' ', close];
    } else if (link) written = `\\${link}{${address.replace(/\\?([%$#&_])/g, '\\$1')}}`;
    // A command's name ends at a comment, also when letters follow on the next line.
    else if (!written && /\\[a-zA-Z]+$/.test(source.slice(Math.max(0, found.index - 40), found.index))) written = ' ';
    result += source.slice(at, found.index) + written;
    // Going on behind the literal keeps its content from being matched as TeX.
    at = tokens.lastIndex = end;
  }
  return result + source.slice(at);
}
