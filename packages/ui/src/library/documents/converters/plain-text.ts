import { tx } from '@lumivane/core/i18n';
import { decodeText } from '@lumivane/core/text';
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { docFromHtmlParts } from '../sections/from-html.ts';
import type { SourceDoc } from '../sections/source-doc.ts';

/** Longer lines are sentences, whatever they begin with. */
const LONGEST_HEADING = 40;
const HEADING =
  /^(?:第[一二三四五六七八九十百千零〇\d]+[章节回卷部篇讲集]|(?:chapter|part)\s+(?:\d+|[ivxlc]+)\b|(?:序|序章|序言|前言|后记|尾声|楔子)$)/i;

/** In a text with fewer blank lines, one in so many, every line is a paragraph. */
const LINES_FOR_BLANK = 20;

const PART = 60_000;

const isHeading = (line: string): boolean => line.length <= LONGEST_HEADING && HEADING.test(line);

function* blocksOf(text: string): Generator<string, void> {
  const lines = text.replace(/\r\n?/g, '\n').split('\n');
  const compact = lines.filter((line) => line.trim() === '').length < lines.length / LINES_FOR_BLANK;
  let paragraph: string[] = [];
  const end = () => {
    const written = escapeHtml(paragraph.join('\n').trim()).replaceAll('\n', '<br>');
    paragraph = [];
    return written ? [`<p>${written}</p>`] : [];
  };
  for (const line of lines) {
    const trimmed = line.trim();
    if (isHeading(trimmed)) {
      yield* end();
      yield `<h2>${escapeHtml(trimmed)}</h2>`;
    } else if (trimmed) paragraph.push(line);
    if (!trimmed || compact) yield* end();
  }
  yield* end();
}

/** A plain text as HTML, its paragraphs and the headings of its chapters, in parts of about `PART` characters. */
export function* plainTextToHtml(text: string): Generator<string, void> {
  let part = '';
  for (const block of blocksOf(text)) {
    if (part.length > PART) {
      yield `${part}\n`;
      part = '';
    }
    part += part ? `\n${block}` : block;
  }
  yield part || `<p>${escapeHtml(tx('（空文件）'))}</p>`;
}

export const convert = (bytes: Uint8Array, name: string): Promise<SourceDoc> =>
  docFromHtmlParts(plainTextToHtml(decodeText(bytes)), name);
