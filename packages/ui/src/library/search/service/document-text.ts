/*
 * Turns a converted document's DOM into plain paragraphs under markdown headings. The walk through
 * the nodes puts blank lines around blocks and a space after table cells; the sections are then
 * joined and runs of blank lines folded into one.
 */
import { withoutHeadings } from '@lumivane/core/semantic';
import { isBlock, type SourceDoc } from '../../documents/index.ts';

/** A row of a table stays one paragraph. */
const CELL = /^t[dh]$/;

function textOf(node: Node): string {
  if (node instanceof Text) return node.data;
  if (!(node instanceof Element) || /^(?:style|script|rt|rp)$/.test(node.localName)) return '';
  if (node.classList.contains('katex')) return `$${node.querySelector('annotation')?.textContent ?? ''}$`;
  if (node.localName === 'br') return '\n';
  const inner = Array.from(node.childNodes, textOf).join('');
  if (/^h[1-6]$/.test(node.localName)) return `\n\n\0 ${inner.replace(/\s+/g, ' ').trim()}\n\n`;
  if (CELL.test(node.localName)) return `${inner.trim()} `;
  return isBlock(node) ? `\n\n${inner}\n\n` : inner;
}

/** A document's words in paragraphs, under headings as in markdown. */
export function documentText({ sections }: SourceDoc): string {
  const whole = sections
    .map(({ title, el }) => (sections.length > 1 ? `\0 ${title}\n\n` : '') + textOf(el))
    .join('\n\n');
  // The \0 of real headings becomes # only after withoutHeadings has run, so that call can't
  // mistake them for # signs in the text itself.
  return withoutHeadings(whole)
    .replaceAll('\0', '#')
    .replace(/\n\s*\n/g, '\n\n');
}
