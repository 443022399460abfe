export type Run = [from: number, to: number];

/** The runs of whole steps in order, joined where they overlap or stand next to each other. */
export function mergeRuns(runs: readonly Run[]): Run[] {
  const joined: Run[] = [];
  for (const [from, to] of [...runs].sort((a, b) => a[0] - b[0])) {
    const last = joined.at(-1);
    if (last && from <= last[1] + 1) last[1] = Math.max(last[1], to);
    else joined.push([from, to]);
  }
  return joined;
}
