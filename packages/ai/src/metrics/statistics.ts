/** A measurement as read from a saved record: whatever is not a finite number of at least 0 counts as 0. */
export const amount = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0;

/** Interpolates between the nearest ranks. `share` runs from 0 to 1; values that are not numbers are left out. */
export function percentile(values: readonly unknown[], share: number): number | null {
  const sorted = values.filter((value): value is number => Number.isFinite(value)).sort((a, b) => a - b);
  if (sorted.length === 0) return null;
  const rank = (sorted.length - 1) * share;
  const below = sorted[Math.floor(rank)];
  return below + (sorted[Math.ceil(rank)] - below) * (rank % 1);
}

export const median = (values: readonly unknown[]): number | null => percentile(values, 0.5);
