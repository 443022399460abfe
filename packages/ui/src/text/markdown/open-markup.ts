import type { Token } from 'marked';
import { codeRanges } from './code-ranges.ts';

/** Elements that go on over empty lines until they are closed. Others end by themselves or are no markup here. */
const lasting =
  /<(\/?)(?:details|summary|div|center|blockquote|table|ul|ol|dl|figure|svg|math|font|span|b|strong|i|em|u|s|del|ins|mark|small|sub|sup|kbd|a)(?=[\s/>])(?:"[^"]*"|'[^']*'|[^"'<>])*>/gi;

/** How many elements a text opens and leaves open; below zero when it closes others. */
function leftOpen(text: string): number {
  let plain = '';
  let from = 0;
  for (const code of codeRanges(text)) {
    plain += text.slice(from, code.from);
    from = code.to;
  }
  let depth = 0;
  for (const [tag, closing] of (plain + text.slice(from)).matchAll(lasting)) {
    if (!tag.endsWith('/>')) depth += closing ? -1 : 1;
  }
  return depth;
}

/** Makes one block of all that stands in an element which begins in one block and ends in another. */
export function joinOpenMarkup(tokens: Token[]): Token[] {
  const joined: Token[] = [];
  let depth = 0;
  for (const token of tokens) {
    const last = joined.at(-1);
    if (last && depth > 0) joined[joined.length - 1] = { type: 'html', raw: last.raw + token.raw };
    else joined.push(token);
    if (token.type !== 'code' && /<[a-z/]/i.test(token.raw)) depth = Math.max(0, depth + leftOpen(token.raw));
  }
  return joined;
}
