import { unfinishedDiagram } from '../diagram-html.ts';
import { fenceOf, openFence } from './fences.ts';
import { repairLastLine } from './repair-last-line.ts';

const blockOpener = /^[\s>]*(?:`{1,2}|~{1,2}|[-*+]|\d{1,9}[.)]|#{1,6}|[-=*_]{1,2}|>)\s*$/;
const delimiterRow = /^\s*\|?(?:\s*:?-+:?\s*\|)*\s*(?::?-+:?\s*)?$/;

function cells(row: string): string[] {
  const parts = row
    .trim()
    .replace(/^\|/, '')
    .split(/(?<!\\)\|/);
  while (parts.length > 0 && !parts.at(-1)?.trim()) parts.pop();
  return parts;
}

/** Gives a table that has only begun the row of hyphens that makes it one. */
function finishTable(lines: string[]): string[] {
  let start = lines.length;
  while (start > 0 && /^\s*\|/.test(lines[start - 1] as string)) start--;
  const [header, second] = lines.slice(start);
  if (header === undefined) return lines;
  const columns = cells(header).length;
  if (columns === 0) return lines.toSpliced(start, 1);
  if (second !== undefined && delimiterRow.test(second) && cells(second).length === columns) return lines;
  return lines.toSpliced(start + 1, 1, `|${' --- |'.repeat(columns)}`);
}

/** A text that is still being written, with its open blocks and marks closed so that it renders as it is meant. */
export function closeOpenBlocks(text: string): string {
  const lines = text.split('\n');
  const fence = /`{3}|~{3}/.test(text) ? openFence(lines) : undefined;
  if (fence) {
    const diagram = fence.info.toLowerCase() === 'mermaid' ? `\n${unfinishedDiagram}` : '';
    return `${text}${text.endsWith('\n') ? '' : '\n'}${fence.prefix}${fence.run}${diagram}`;
  }
  while (lines.length > 1 && !lines.at(-1)?.trim()) lines.pop();
  if (blockOpener.test(lines.at(-1) as string)) lines.pop();
  const last = lines.at(-1);
  if (last === undefined) return '';
  const unfinishedRow = lines.length > 1 && /^[\s:|-]+$/.test(last) && last.includes('|');
  if (!fenceOf(last) && !unfinishedRow) lines[lines.length - 1] = repairLastLine(last);
  return finishTable(lines).join('\n');
}
