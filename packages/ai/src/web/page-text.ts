/*
 * Turns the HTML of a page into a title and Markdown. The page is split into tokens, narrowed to
 * its main part if that is long enough, freed of elements such as menus and scripts, and then
 * written out in one pass. Tags are matched anew at each stage, because the indexes from
 * `matchTags` fit only the array they were made from.
 */
import { attribute, matchTags, oneLine, plainText, type Token, tokenize } from './html.ts';

const MIN_MAIN_LENGTH = 500;
const DROPPED = new Set('script style noscript svg nav footer header aside form iframe title'.split(' '));
const BLOCKS = new Set('p div section tr table ul ol blockquote'.split(' '));
/** Stands for a code block while the white space around it is tidied. */
const CODE_BLOCK = '\0';

/**
 * The first `main` or `article` counts only if its source, tags included, is longer than 500
 * characters: 501 are taken, while 400 leave the whole page in use. One that is never closed
 * reaches to the end of the page.
 */
function mainPart(tokens: Token[]): Token[] {
  const start = tokens.findIndex(({ name, closing }) => !closing && (name === 'main' || name === 'article'));
  if (start < 0) return tokens;
  const part = tokens.slice(start + 1, matchTags(tokens).get(start));
  return part.reduce((length, { source }) => length + source.length, 0) > MIN_MAIN_LENGTH ? part : tokens;
}

/**
 * A closed element goes with all it holds, by a jump to its closing tag. Of one that is never
 * closed only the tag goes, so a forgotten `</nav>` does not swallow the rest of the page.
 */
function without(tokens: Token[], isDropped: (name: string) => boolean): Token[] {
  const ends = matchTags(tokens);
  const kept: Token[] = [];
  for (let at = 0; at < tokens.length; at++) {
    const { name, closing, source } = tokens[at];
    if (!isDropped(name)) kept.push(tokens[at]);
    // A page that was cut short may end inside a script.
    else at = ends.get(at) ?? (/^(script|style)$/.test(name) && !closing && !source.endsWith('/>') ? at + 1 : at);
  }
  return kept;
}

/**
 * Only the text remains when the address cannot be resolved or would run a script or hold data.
 */
function link(tag: Token, inner: Token[], base: string): string {
  const text = oneLine(plainText(inner));
  const href = attribute(tag, 'href') ?? '';
  const address = URL.canParse(href, base) ? new URL(href, base).href : '';
  return text && address && !/^(javascript|data):/.test(address) ? `[${text}](${address})` : text;
}

function markOf({ name, closing }: Token): string {
  if (/^h[1-6]$/.test(name)) return closing ? '\n\n' : `\n\n${'#'.repeat(Number(name[1]))} `;
  if (name === 'code') return '`';
  if (name === 'br' || name === 'hr') return '\n';
  if (!closing) return name === 'li' ? '\n- ' : name === 'dt' || name === 'dd' ? '\n' : '';
  // Neighbouring cells must not run together: 1 and 2 are not 12.
  return BLOCKS.has(name) ? '\n\n' : name === 'td' || name === 'th' ? ' ' : '';
}

function toMarkdown(tokens: Token[], base: string): string {
  const ends = matchTags(tokens);
  // Code is kept aside until the white space is tidied, which would otherwise flatten its
  // indentation.
  const codeBlocks: string[] = [];
  let text = '';
  for (let at = 0; at < tokens.length; at++) {
    const token = tokens[at];
    const end = ends.get(at);
    if (end && token.name === 'pre') {
      codeBlocks.push(
        plainText(tokens.slice(at + 1, end))
          .replace(/^\n+/, '')
          .trimEnd(),
      );
      text += `\n\n${CODE_BLOCK}\n\n`;
      at = end;
    } else if (end && token.name === 'a' && attribute(token, 'href') !== undefined) {
      text += link(token, tokens.slice(at + 1, end), base);
      at = end;
    } else text += token.name ? markOf(token) : plainText([token]);
  }
  let next = 0;
  // The order matters: spaces around line breaks go first, so that a bullet whose text began in a
  // paragraph of its own has become `\n-\n1` and can be joined to `\n- 1`. The code returns last,
  // through a function, since `$&` in a plain replacement string would be expanded.
  return text
    .replace(/[ \t\u00a0]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/\n-\n(?=[^\n-])/g, '\n- ')
    .trim()
    .replaceAll(CODE_BLOCK, () => `\`\`\`\n${codeBlocks[next++]}\n\`\`\``);
}

/** A page's title, and its content as Markdown with absolute links. */
export function pageText(html: string, address: string): { title: string; text: string } {
  // Null characters are taken out of the page, so that each one found later is a placeholder with
  // a code block of its own.
  const tokens = tokenize(html.replaceAll(CODE_BLOCK, '').replace(/\r\n?/g, '\n'));
  const title = tokens.findIndex(({ name }) => name === 'title');
  const part = mainPart(tokens);
  const convert = (isDropped: (name: string) => boolean) => toMarkdown(without(part, isDropped), address);
  return {
    title: title < 0 ? '' : oneLine(plainText(tokens.slice(title + 1, title + 2))),
    // Some sites put the whole page into one form.
    text: convert((name) => DROPPED.has(name)) || convert((name) => DROPPED.has(name) && name !== 'form'),
  };
}
