import { escapeBlocks, escapeMarkdown } from '../../../text/markdown/index.ts';
import type { OutlineEntry } from './outline.ts';

const HEADINGS = 2;

const indented = (text: string, by: string): string =>
  text
    .split('\n')
    .map((line) => (line.trim() ? by + line : ''))
    .join('\n');

const quoted = (text: string): string => indented(text, '> ').replace(/^$/gm, '>');

/** An outline as a Markdown document: the upper cards are headings, the others a nested list. */
export function outlineMarkdown(entries: readonly OutlineEntry[]): string {
  const blocks: string[] = [];
  for (const { depth, title, pieces } of entries) {
    const body = pieces.map((piece) => {
      if ('picture' in piece) return `![](${piece.picture})`;
      if ('source' in piece) return escapeMarkdown(piece.source);
      return piece.note ? piece.text.trim() : quoted(piece.text.trim());
    });
    const name = title.replaceAll('\n', ' ');
    if (depth < HEADINGS) {
      if (name) blocks.push(`${'#'.repeat(depth + 1)} ${name}`);
      blocks.push(...body);
      continue;
    }
    const indent = '  '.repeat(depth - HEADINGS);
    const [first = '', ...rest] = name ? [escapeBlocks(name), ...body] : body;
    blocks.push(
      [
        `${indent}- ${indented(first, `${indent}  `).trimStart()}`,
        ...rest.map((text) => indented(text, `${indent}  `)),
      ].join('\n\n'),
    );
  }
  return `${blocks.join('\n\n')}\n`;
}
