/*
 * Writes outline entries as one Markdown document. Each entry becomes a title and a list of body
 * blocks, placed either under a heading or, indented, in a list item; blank lines join them all.
 * Depth alone carries the nesting, so entries must come in tree order.
 */
import { escapeBlocks, escapeMarkdown, selfContained } from '../../../text/markdown/index.ts';
import type { OutlineEntry } from './outline.ts';

/**
 * Depths 0 and 1 become `#` and `##`; list items start at depth 2.
 */
const HEADINGS = 2;

const indented = (text: string, by: string): string =>
  text
    .split('\n')
    .map((line) => (line.trim() ? by + line : ''))
    .join('\n');

/**
 * `indented` leaves blank lines empty, which would split the quotation, so they get a bare `>`.
 */
const quoted = (text: string): string => indented(text, '> ').replace(/^$/gm, '>');

const pictureLink = (address: string): string => `![](${address})`;

/** Cards show titles in one line, where only marks within it count. */
const titleText = (title: string): string =>
  title.replaceAll('\n', ' ').replace(/`[^`]+`|\$[^$]+\$|<(?=[a-z/!?])/gi, (piece) => (piece === '<' ? '\\<' : piece));

/** An outline as a Markdown document: the upper cards are headings, the others a nested list. */
export function outlineMarkdown(entries: readonly OutlineEntry[]): string {
  const blocks: string[] = [];
  for (const { depth, title, pieces } of entries) {
    const body = pieces.flatMap((piece) => {
      if ('picture' in piece) return pictureLink(piece.picture);
      if ('source' in piece) return escapeMarkdown(piece.source);
      const text = selfContained(piece.text.trim());
      return [piece.note ? text : quoted(text), ...Array.from(piece.pictures?.values() ?? [], pictureLink)];
    });
    const name = titleText(title);
    if (depth < HEADINGS) {
      // Markdown drops a closing run of `#` from a heading: `C #` is written as `C \#`, while `C#`
      // needs nothing.
      if (name) blocks.push(`${'#'.repeat(depth + 1)} ${name.replace(/(?<!\S)#+\s*$/, '\\$&')}`);
      blocks.push(...body);
      continue;
    }
    const indent = '  '.repeat(depth - HEADINGS);
    // Without a title the first piece follows the bullet. A title such as `[ ] b` is escaped, or
    // it would turn into a checkbox.
    const [first = '', ...rest] = name ? [escapeBlocks(name).replace(/^\[(?=[ x]\] )/i, '\\$&'), ...body] : body;
    // Everything after the bullet is indented two further than it, which keeps it in the same
    // item; the first line loses that indent because the bullet stands there.
    blocks.push(
      [
        `${indent}- ${indented(first, `${indent}  `).trimStart()}`,
        ...rest.map((text) => indented(text, `${indent}  `)),
      ].join('\n\n'),
    );
  }
  return `${blocks.join('\n\n')}\n`;
}
