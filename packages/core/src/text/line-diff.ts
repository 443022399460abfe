import { matchLines } from './merge-lines.ts';
import { sharedEnds } from './shared-ends.ts';

export interface DiffLine {
  kind: ' ' | '-' | '+';
  text: string;
  /** Its number in the old text and in the new one, from 1. */
  a?: number;
  b?: number;
}

const linesOf = (text: string) => (text ? text.split(/\r?\n/) : []);

/** Every line of both texts. When the square of the lines in question exceeds `cap`, they are not aligned. */
export function lineDiff(before: string, after: string, cap = 4_000_000): DiffLine[] {
  const [old, now] = [linesOf(before), linesOf(after)];
  const [head, tail] = sharedEnds(old, now);
  const [gone, come] = [old.slice(head, old.length - tail), now.slice(head, now.length - tail)];

  const lines: DiffLine[] = [];
  let [a, b] = [0, 0];
  function advance(toA: number, toB: number, same: number): void {
    while (a < toA) lines.push({ kind: '-', text: old[a]!, a: ++a });
    while (b < toB) lines.push({ kind: '+', text: now[b]!, b: ++b });
    while (a < toA + same) lines.push({ kind: ' ', text: old[a]!, a: ++a, b: ++b });
  }
  advance(0, 0, head);
  if ((gone.length + come.length) ** 2 <= cap)
    for (const [x, y] of matchLines(gone, come)) advance(head + x, head + y, 1);
  advance(old.length - tail, now.length - tail, tail);
  return lines;
}

/** The changed regions with `context` lines around them; regions whose context meets are one. */
export function lineHunks(lines: DiffLine[], context: number): { lines: DiffLine[] }[] {
  const spans: [from: number, to: number][] = [];
  for (const [at, { kind }] of lines.entries()) {
    if (kind === ' ') continue;
    const last = spans.at(-1);
    if (last && at - context <= last[1]) last[1] = at + context + 1;
    else spans.push([Math.max(0, at - context), at + context + 1]);
  }
  return spans.map((span) => ({ lines: lines.slice(...span) }));
}
