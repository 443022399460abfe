import type { HistoryItem } from '../../history/index.ts';

/**
 * Gives each segment of a lineage its chunk of the record. They are matched from the end, since every transfer adds
 * one of each. `at` and `totals` (by `shell:session`) count a session's items over all its segments; `shared` segments
 * fall into the first chunk together, and the first of them gets it; `lead` is older than the lineage.
 */
export function recordFill(segments: readonly { shell: string; session: string }[], chunks: readonly HistoryItem[][]) {
  const surplus = chunks.length - segments.length;
  const totals = new Map<string, number>();
  const segs = segments.map(({ shell, session }, index) => {
    const shared = surplus < 0 && index <= -surplus;
    const items = shared && index > 0 ? [] : (chunks[Math.max(0, surplus + index)] ?? []);
    const key = `${shell}:${session}`;
    const before = totals.get(key) ?? 0;
    totals.set(key, before + items.length);
    return { items, at: items.map((_, position) => before + position), shared };
  });
  return { segs, lead: chunks.slice(0, Math.max(0, surplus)).flat(), totals };
}
