import { tx } from '@lumivane/core/i18n';
import { decodeText } from '@lumivane/core/text';
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { docFromHtml } from '../sections/from-html.ts';
import type { SourceDoc } from '../sections/source-doc.ts';

/** Longer lines are sentences, whatever they begin with. */
const LONGEST_HEADING = 40;
const HEADING =
  /^(?:第[一二三四五六七八九十百千零〇\d]+[章节回卷部篇讲集]|(?:chapter|part)\s+(?:\d+|[ivxlc]+)\b|(?:序|序章|序言|前言|后记|尾声|楔子)$)/i;

/** In a text with fewer blank lines, one in so many, every line is a paragraph. */
const LINES_FOR_BLANK = 20;

const isHeading = (line: string): boolean => line.length <= LONGEST_HEADING && HEADING.test(line);

/** A plain text as HTML: its paragraphs, and the headings of its chapters. */
export function plainTextToHtml(text: string): string {
  const lines = text.replace(/\r\n?/g, '\n').split('\n');
  const compact = lines.filter((line) => line.trim() === '').length < lines.length / LINES_FOR_BLANK;
  const blocks: string[] = [];
  let paragraph: string[] = [];
  const end = () => {
    const written = escapeHtml(paragraph.join('\n').trim()).replaceAll('\n', '<br>');
    if (written) blocks.push(`<p>${written}</p>`);
    paragraph = [];
  };
  for (const line of lines) {
    const trimmed = line.trim();
    if (isHeading(trimmed)) {
      end();
      blocks.push(`<h2>${escapeHtml(trimmed)}</h2>`);
    } else if (trimmed) paragraph.push(line);
    if (!trimmed || compact) end();
  }
  end();
  return `<div class="plain-text">${blocks.join('\n') || `<p>${escapeHtml(tx('（空文件）'))}</p>`}</div>`;
}

export const convert = (bytes: Uint8Array, name: string): SourceDoc =>
  docFromHtml(plainTextToHtml(decodeText(bytes)), 'md', name);
