import type { Package } from '../../office-files/index.ts';
import { createCounter, type ParagraphStyle, readParagraphStyles } from './numbering.ts';

/** Signs of the private use area: before a mark, between its style and number, and after it. */
const [START, BETWEEN, END] = ['\ue002', '\ue003', '\ue004'];

const PROPERTIES =
  /<mc:Choice[ >].*?<\/mc:Choice>|<w:pPr>((?:(?!<w:pPr).)*?)(?:<w:pPrChange.*?<\/w:pPrChange>)?<\/w:pPr>/gs;
const CONTENT = /<w:(?:t|drawing|pict|object)[ >]/;
const ALIGNMENTS: Record<string, string> = { center: 'center', right: 'right', end: 'right' };

/** Twentieths of a point that make an em, and the least and most ems by which a paragraph is moved in. */
const EM = 240;
const [LEAST_INDENT, MOST_INDENT] = [0.8, 6];

const valueIn = (properties: string, name: string, attribute = 'val'): string | undefined =>
  new RegExp(`<w:${name} [^>]*?w:${attribute}="([^"]*)"`).exec(properties)?.[1];

/** Quotations and the entries of a table of contents are known by their indent; lists have their own. */
function styleOf(properties: string, inherited: ParagraphStyle, listed: boolean): string {
  const align = ALIGNMENTS[valueIn(properties, 'jc') ?? inherited.align ?? ''];
  if (align) return `text-align:${align}`;
  const indent = Number(valueIn(properties, 'ind', '(?:left|start)') ?? inherited.indent ?? 0) / EM;
  return listed || !(indent >= LEAST_INDENT) ? '' : `margin-left:${Math.min(MOST_INDENT, indent).toFixed(1)}em`;
}

const escapeXml = (text: string): string =>
  text.replace(/[&<>]/g, (sign) => ({ '&': '&amp;', '<': '&lt;' })[sign] ?? '&gt;');

/** Writes the automatic number, alignment and indent of each paragraph into its text, since the converter drops them. */
export function markParagraphs(xml: string, archive: Package): string {
  const styles = readParagraphStyles(archive);
  const count = createCounter(archive);
  return xml.replace(PROPERTIES, (all: string, properties: string | undefined, offset: number) => {
    if (properties === undefined) return all;
    const style = valueIn(properties, 'pStyle');
    const inherited = styles.get(style) ?? {};
    const own = valueIn(properties, 'numId');
    const level = valueIn(properties, 'ilvl');
    const list = own ?? inherited.list;
    const number = list && count(list, level ? Number(level) : own ? 0 : inherited.level, style);
    const look = styleOf(properties, inherited, Boolean(list));
    if (number === undefined && !look) return all;
    const end = offset + all.length;
    if (!CONTENT.test(xml.slice(end, xml.indexOf('</w:p>', end)))) return all;
    const mark = `${START}${look}${BETWEEN}${number === undefined ? '' : `${escapeXml(number)} `}${END}`;
    return `${all}<w:r><w:t xml:space="preserve">${mark}</w:t></w:r>`;
  });
}

const cssString = (text: string): string =>
  `'${text.replace(/["'\\&<>;]|\p{Cc}/gu, (sign) => `\\${sign.charCodeAt(0).toString(16)} `)}'`;

const MARK = `${START}([^${BETWEEN}]*)${BETWEEN}([^${END}]*)${END}`;
const MARKED_BLOCK = new RegExp(`<(p|li|h[1-6])>((?:<a id="[^"]*"></a>)*)${MARK}`, 'g');

const unescapeHtml = (html: string): string =>
  html.replace(/&(?:lt|gt|quot|amp);/g, (entity) => ({ '&lt;': '<', '&gt;': '>', '&quot;': '"' })[entity] ?? '&');

/** Turns the marks into styles. The style sheet draws the numbers, so that places in the text don't depend on them. */
export const styleMarkedParagraphs = (html: string): string =>
  html
    .replace(MARKED_BLOCK, (_, tag: string, anchors: string, look: string, number: string) => {
      const style = [look, number && `--number:${cssString(unescapeHtml(number))}`];
      const name = number && ' class="word-number"';
      return `<${tag}${name} style="${style.filter(Boolean).join(';')}">${anchors}`;
    })
    .replace(new RegExp(MARK, 'g'), '');
