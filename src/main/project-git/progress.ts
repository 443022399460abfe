/*
 * Turns git's progress output into a phase and one percentage for the whole clone. lastProgress
 * picks the latest recognised line from a chunk, and overallPercent maps that line's percentage
 * onto the span of its phase.
 */
import type { ClonePhase } from '@lumivane/core/channels';

export interface CloneLine {
  phase: ClonePhase;
  percent: number | null;
}

const BEGINNINGS: [RegExp, ClonePhase][] = [
  [/^remote: (?:Enumerating|Counting|Compressing) objects/, 'counting'],
  [/^Receiving objects/, 'receiving'],
  [/^Resolving deltas/, 'resolving'],
  [/^(?:Updating files|Checking out files|Filtering content)/, 'checkout'],
];

const SPANS: Record<ClonePhase, [from: number, to: number]> = {
  start: [0, 0],
  counting: [0, 10],
  receiving: [10, 80],
  resolving: [80, 95],
  checkout: [95, 100],
};

function parseCloneLine(line: string): CloneLine | null {
  const phase = BEGINNINGS.find(([beginning]) => beginning.test(line))?.[1];
  const percent = /:\s+(\d+)%\s+\(\d+\/\d+\)/.exec(line)?.[1];
  return phase ? { phase, percent: percent ? Math.min(100, Number(percent)) : null } : null;
}

export const lastProgress = (output: string): CloneLine | null =>
  output
    .split(/[\r\n]+/)
    .map((line) => parseCloneLine(line.trim()))
    .findLast(Boolean) ?? null;

/**
 * Receiving at 42% gives 10 + 70 × 0.42 = 39.4, rounded to 39; a line without a percentage gives
 * the start of its span.
 */
export function overallPercent({ phase, percent }: CloneLine): number {
  const [from, to] = SPANS[phase];
  return Math.round(from + ((to - from) * (percent ?? 0)) / 100);
}
