/*
 * Builds hunks from two whole texts, in the same shape as those of a parsed diff, and counts
 * changed lines. compareTexts walks through the reported changes in order and copies unchanged old
 * lines around them. Here next is the index of the first old line not yet handled, and shift is
 * how far new numbering runs ahead of old.
 */
import { sideHunks } from '@lumivane/core/text';
import type { DiffHunk, DiffLine } from './unified-diff.ts';

const CONTEXT = 3;

/** With their line ends, so that a changed ending counts as a change. */
const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+/g) ?? [];

const shown = (line: string): string => line.replace(/\r?\n$/, '');

/** The changes between two texts, each with three unchanged lines around it. */
export function compareTexts(before: string, after: string): DiffHunk[] {
  const old = linesOf(before);
  const hunks: DiffHunk[] = [];
  let lines: DiffLine[] = [];
  let next = 0;
  let shift = 0;
  const keepUpTo = (end: number) => {
    for (; next < Math.min(end, old.length); next++) {
      lines.push({ k: ' ', t: shown(old[next]!), a: next + 1, b: next + shift + 1 });
    }
  };

  for (const { start, end, lines: added } of sideHunks(old, linesOf(after))) {
    // Up to six unchanged lines between two changes keep them in one hunk, since their
    // surroundings would meet or overlap. A wider gap first closes the previous hunk with three
    // lines.
    if (hunks.length === 0 || start - next > 2 * CONTEXT) {
      if (hunks.length > 0) keepUpTo(next + CONTEXT);
      next = Math.max(0, start - CONTEXT);
      lines = [];
      hunks.push({ head: '', lines });
    }
    keepUpTo(start);
    for (; next < end; next++) lines.push({ k: '-', t: shown(old[next]!), a: next + 1 });
    added.forEach((line, at) => void lines.push({ k: '+', t: shown(line), b: start + shift + at + 1 }));
    shift += added.length - (end - start);
  }
  // Closes the last hunk. Without any change the lines go into an array that no hunk holds, so the
  // result stays empty.
  keepUpTo(next + CONTEXT);
  return hunks;
}

export function countChanges(hunks: DiffHunk[]): { added: number; removed: number } {
  const lines = hunks.flatMap((hunk) => hunk.lines);
  return { added: lines.filter(({ k }) => k === '+').length, removed: lines.filter(({ k }) => k === '-').length };
}
