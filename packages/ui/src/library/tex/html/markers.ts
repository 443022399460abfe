// biome-ignore-all lint/suspicious/noControlCharactersInRegex: these characters are the markers
import { escapeHtml } from '../../../kit/typeset/index.ts';
import type { TexContext } from './context.ts';

const PLACEHOLDERS = /[\u0001\u0002](\d+)[\u0001\u0002]/g;
const REFERENCES = /\u0003(eq|ref|cite):([^\u0003]*)\u0003/g;
const BLOCK_ENDS = /(\u0002\d+\u0002|\u0004)/;

export const PARAGRAPH_END = '\u0004';

export const withoutMarkers = (source: string): string => source.replace(/[\u0001-\u0004]/g, '');
export const inline = ({ ph }: TexContext, html: TexContext['ph'][number]): string =>
  `\u0001${ph.push(html) - 1}\u0001`;
export const block = ({ ph }: TexContext, html: string): string => `\u0002${ph.push(html) - 1}\u0002`;

/** For an attribute, where no fragment may come to stand. */
export const attribute = (text: string): string => escapeHtml(text.replace(PLACEHOLDERS, '').trim());
export const anchor = (label: string): string => `<span class="tex-anchor" id="tex-${attribute(label)}"></span>`;
export const reference = (kind: 'eq' | 'ref' | 'cite', label: string): string =>
  `\u0003${kind}:${attribute(label)}\u0003`;

export function setLabel(context: TexContext, label: string, number = context.current): void {
  if (number !== undefined) context.labels.set(attribute(label), number);
}

const isBlockEnd = (piece: string): boolean => BLOCK_ENDS.test(piece);

/** Puts tags around a text, and around each of its paragraphs where it has several. */
export const wrap = (html: string, open: string, close: string): string =>
  html
    .split(BLOCK_ENDS)
    .map((piece) => (isBlockEnd(piece) || !piece.trim() ? piece : open + piece + close))
    .join('');

/** The paragraphs and blocks of a converted text. */
export const blocksOf = (html: string): string[] =>
  html.split(BLOCK_ENDS).flatMap((piece) => {
    const text = piece.trim().replace(/^(?:<br>\s*)+/, '');
    if (!text || text === PARAGRAPH_END) return [];
    return isBlockEnd(text) || /^<span class="tex-anchor"[^>]*><\/span>$/.test(text) ? [text] : [`<p>${text}</p>`];
  });

export const oneLine = (html: string): string => html.replaceAll(PARAGRAPH_END, ' ').trim();

const ENTITIES: Record<string, string> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&#39;': "'" };

/** What converted text says, with an ellipsis for each formula or reference. */
export const plainText = (html: string): string =>
  html
    .replace(/<sup class="tex-fn".*?<\/sup>|<[^>]*>/g, '')
    .replace(PLACEHOLDERS, '…')
    .replace(REFERENCES, '…')
    .replace(/&[^;]+;/g, (entity) => ENTITIES[entity] ?? entity)
    .replace(/\s+/g, ' ')
    .trim();

const restore = (html: string, ph: TexContext['ph']): string =>
  html.replace(PLACEHOLDERS, (_, index) => {
    const fragment = ph[index] ?? '';
    return typeof fragment === 'string' ? restore(fragment, ph) : fragment();
  });

/** The HTML with its fragments back in place, and its references as links. */
export const finish = (html: string, { ph, labels }: TexContext): string =>
  restore(html, ph).replace(REFERENCES, (_, kind, label) => {
    const number = labels.get(kind === 'cite' ? `cite:${label}` : label);
    if (kind === 'cite')
      return number === undefined ? label : `<a class="tex-ref" data-goto="0#tex-cite:${label}">${number}</a>`;
    const text = number === undefined ? '??' : kind === 'eq' ? `(${number})` : number;
    return `<a class="tex-ref" data-goto="0#tex-${label}">${text}</a>`;
  });
