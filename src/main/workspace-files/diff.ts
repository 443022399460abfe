import { type Hunk, sideHunks } from '@lumivane/core/text';
import type { FileChange } from './write.ts';

const CONTEXT = 3;

/** With their line ends, so that a last line without one differs from the same line with one. */
const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+/g) ?? [];

const marked = (sign: string, lines: string[]) =>
  lines.map((line) => sign + (line.endsWith('\n') ? line : `${line}\n\\ No newline at end of file\n`)).join('');

const span = (start: number, count: number) => `${count === 0 ? start : start + 1},${count}`;

/** Changes whose context lines would meet share one header. */
function grouped(hunks: Hunk[]): Hunk[][] {
  const groups: Hunk[][] = [];
  let end = Number.NEGATIVE_INFINITY;
  for (const hunk of hunks) {
    if (hunk.start - end > 2 * CONTEXT) groups.push([]);
    groups.at(-1)?.push(hunk);
    end = hunk.end;
  }
  return groups;
}

/** A longer diff is not saved with the conversation; the turn's checkpoint can still show it. */
export const MAX_KEPT_DIFF = 60_000;

export function unifiedDiff(path: string, change: FileChange): string {
  const before = linesOf(change.before ?? '');
  // A line break in a name could pass for lines of the change.
  const name = path.replace(/[\r\n]/g, '\ufffd');
  let diff = `--- a/${name}\n+++ b/${name}\n`;
  let growth = 0;
  for (const group of grouped(sideHunks(before, linesOf(change.after)))) {
    const from = Math.max(0, (group[0]?.start ?? 0) - CONTEXT);
    const newFrom = from + growth;
    let at = from;
    let body = '';
    for (const { start, end, lines } of group) {
      body += marked(' ', before.slice(at, start)) + marked('-', before.slice(start, end)) + marked('+', lines);
      growth += lines.length - (end - start);
      at = end;
    }
    const to = Math.min(before.length, at + CONTEXT);
    diff += `@@ -${span(from, to - from)} +${span(newFrom, to + growth - newFrom)} @@\n`;
    diff += body + marked(' ', before.slice(at, to));
  }
  return diff;
}
