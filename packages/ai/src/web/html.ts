// One pass over a page's tags, in linear time: a page is anybody's input, and this runs in the main process.
import { decodeHTML, decodeHTMLAttribute } from 'entities/decode';

/** A tag, or with an empty name the text between tags. */
export interface Token {
  name: string;
  closing: boolean;
  /** As written. */
  source: string;
}

/** Their content is no markup. */
const RAW_TEXT = new Set(['script', 'style', 'title', 'textarea']);

/** Where the tag that begins at `from` ends. A `>` inside a quoted value does not end it. */
function tagEnd(html: string, from: number): number {
  const stop = /=\s*(["'])|>/g;
  stop.lastIndex = from;
  for (let found = stop.exec(html); found; found = stop.exec(html)) {
    if (!found[1]) return stop.lastIndex;
    stop.lastIndex = html.indexOf(found[1], stop.lastIndex) + 1 || html.length;
  }
  return html.length;
}

export function tokenize(html: string): Token[] {
  const tokens: Token[] = [];
  const opening = /<(?:!--|[!?]|(\/?)([a-z][^\s/>]*))/gi;
  let at = 0;
  const textUpTo = (end: number) => {
    if (end > at) tokens.push({ name: '', closing: false, source: html.slice(at, end) });
    at = end;
  };
  const after = (mark: string) => (html.includes(mark, at) ? html.indexOf(mark, at) + mark.length : html.length);

  for (let found = opening.exec(html); found; found = opening.exec(html)) {
    textUpTo(found.index);
    const name = found[2]?.toLowerCase();
    const closing = found[1] === '/';
    at = name ? tagEnd(html, opening.lastIndex) : after(found[0] === '<!--' ? '-->' : '>');
    const source = html.slice(found.index, at);
    if (name) tokens.push({ name, closing, source });
    if (name && RAW_TEXT.has(name) && !closing && !source.endsWith('/>')) {
      const end = new RegExp(`</${name}[\\s/>]`, 'gi');
      end.lastIndex = at;
      textUpTo(end.exec(html)?.index ?? html.length);
    }
    opening.lastIndex = at;
  }
  textUpTo(html.length);
  return tokens;
}

export function attribute({ source }: Token, wanted: string): string | undefined {
  for (const [, name = '', ...values] of source.matchAll(
    /([^\s"'<>/=]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]*)))?/g,
  ))
    if (name.toLowerCase() === wanted) return decodeHTMLAttribute(values.join(''));
}

/** For each opening tag that is closed, the index of its closing tag. */
export function matchTags(tokens: readonly Token[]): Map<number, number> {
  const ends = new Map<number, number>();
  const open = new Map<string, number[]>();
  tokens.forEach(({ name, closing, source }, index) => {
    if (!name || (name !== 'a' && source.endsWith('/>'))) return;
    // A link holds no link: the next one ends it.
    if (!open.has(name) || (name === 'a' && !closing)) open.set(name, []);
    const start = closing ? open.get(name)?.pop() : void open.get(name)?.push(index);
    if (start !== undefined) ends.set(start, index);
  });
  return ends;
}

/** Without tags, and with its white space as written. */
export const plainText = (tokens: readonly Token[]): string =>
  tokens.map(({ name, source }) => (name === 'br' ? '\n' : name ? '' : decodeHTML(source))).join('');

export const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();
