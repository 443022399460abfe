import { escapeHtml } from '../../kit/typeset/index.ts';

const unescaped = /[<>"']|&(?!(?:#\d{1,7}|#[xX][0-9a-fA-F]{1,6}|\w+);)/g;

/** Escapes a text whose character references stand for their characters, as in markdown. */
export const escapeAroundEntities = (text: string): string => text.replace(unescaped, escapeHtml);

const named: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: '\u00a0' };

/** The text that the HTML of one attribute or text node, as a browser writes it, stands for. */
export const decodeEntities = (html: string): string =>
  html.replace(/&(?:#(\d{1,7})|#[xX]([0-9a-fA-F]{1,6})|(\w+));/g, (whole, decimal, hex, name) => {
    if (name) return Object.hasOwn(named, name) ? (named[name] as string) : whole;
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : '';
  });

/** The text of a piece of HTML without its tags. */
export const textOf = (html: string): string => decodeEntities(html.replace(/<[^>"]*(?:"[^"]*"[^>"]*)*>/g, ''));

/** Where the element that opens at `start` ends; the end of the text when it stays open. */
export function elementEnd(html: string, start: number, tag: string): number {
  const tags = new RegExp(`<(/?)${tag}[ >]`, 'g');
  tags.lastIndex = start;
  let depth = 0;
  for (let match = tags.exec(html); match; match = tags.exec(html)) {
    depth += match[1] ? -1 : 1;
    if (depth === 0) return tags.lastIndex;
  }
  return html.length;
}
