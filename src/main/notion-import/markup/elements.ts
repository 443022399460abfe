// Notion's markup is markdown with tag-like elements that are neither HTML nor XML.
import { decodeHTML } from 'entities';

const UUID = /[\da-f]{8}-?[\da-f]{4}-?[\da-f]{4}-?[\da-f]{4}-?[\da-f]{12}(?![\da-f])/gi;

/** What stands between an element's name and the end of its tag. A quoted value may hold `>`. */
export const ATTRIBUTES = '((?:\\s+[\\w:-]+(?:="[^"\\n]*")?)*)\\s*';

/** Matches elements of these names, self-closing or not, as name, attributes and content. */
export const elements = (names: string): RegExp =>
  new RegExp(`(?<!\\\\)<(${names})${ATTRIBUTES}(?:/>|>([^]*?)</\\1>)`, 'g');

/** Addresses come wrapped in double braces. */
export const unwrap = (address: string): string => address.trim().replace(/^\{\{(.*)\}\}$/s, '$1');

export function attribute(attributes: string, name: string): string {
  const value = new RegExp(`\\s${name}="([^"]*)"`).exec(attributes)?.[1] ?? '';
  // Only whole entities, or a query's `&copy=1` would turn into a sign.
  return unwrap(value.replace(/&#?\w+;/g, (entity) => decodeHTML(entity)));
}

/** The 32 digits of the id in an address or a reference. */
export function notionId(text: string): string | null {
  const given = unwrap(text);
  const reference = /^(?:collection|view|page|database):\/\/([\da-f-]{32,36})/i.exec(given)?.[1];
  const id = reference ?? (given.split(/[?#]/)[0] ?? '').match(UUID)?.at(-1);
  return id?.replaceAll('-', '').toLowerCase() ?? null;
}

export const pageAddress = (id: string): string => `https://www.notion.so/${id}`;

/** The page that a link leads to; nothing for other sites and for Notion's file store. */
export function linkedPage(target: string): string | null {
  const address = unwrap(target);
  if (/^\/[\da-f]{32}(?:$|[?#])/i.test(address)) return notionId(address);
  const url = URL.parse(address);
  if (!url || !/(?:^|\.)notion\.(?:so|site|com)$/.test(url.hostname)) return null;
  return /^(?:file|img)\./.test(url.hostname) || /^\/(?:image|signed|f)\//.test(url.pathname)
    ? null
    : notionId(address);
}

export const plainText = (markup: string): string =>
  decodeHTML(markup.replace(/<br\s*\/?>/g, ' ').replace(new RegExp(`(?<!\\\\)</?[\\w-]+${ATTRIBUTES}/?>`, 'g'), ''))
    .replace(/\\([!-/:-@[-`{-~])/g, '$1')
    .trim();

/** From its first line to the one where the element is closed, or to the last. */
export function collectBlock(lines: string[], first: number, name: string): { text: string; last: number } {
  const tags = new RegExp(`(?<!\\\\)<(/?)${name}${ATTRIBUTES}(/?)>`, 'g');
  let [open, last] = [0, first];
  for (; last < lines.length - 1; last++) {
    for (const [, closing, , alone] of (lines[last] ?? '').matchAll(tags)) open += closing ? -1 : alone ? 0 : 1;
    if (open <= 0) break;
  }
  return { text: lines.slice(first, last + 1).join('\n'), last };
}

export interface Line {
  /** Children stand one tab deeper than their block. */
  depth: number;
  text: string;
  /** A whole block of code or math, in which nothing is markup. */
  verbatim?: boolean;
}

export function linesOf(markup: string): Line[] {
  const raw = markup.split(/\r?\n/);
  const lines: Line[] = [];
  for (let at = 0; at < raw.length; at++) {
    const text = (raw[at] ?? '').replace(/^\t+/, '');
    const depth = (raw[at] ?? '').length - text.length;
    const fence = /^(`{3,})[^`]*$|^(\$\$)\s*$/.exec(text);
    if (!fence) {
      if (text.trim()) lines.push({ depth, text });
      continue;
    }
    const mark = fence[1] ?? '$$';
    const inner: string[] = [];
    for (at++; at < raw.length && raw[at]?.trim() !== mark; at++) inner.push(raw[at] ?? '');
    const indent = '\t'.repeat(depth);
    const isIndented = inner.every((line) => !line || line.startsWith(indent));
    const body = inner.map((line) => (isIndented ? line.slice(depth) : line));
    lines.push({ depth, text: [text.replace(/\s*\{.*\}$/, ''), ...body, mark].join('\n'), verbatim: true });
  }
  return lines;
}
