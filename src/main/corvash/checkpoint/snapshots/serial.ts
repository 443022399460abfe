import { createQueues } from '@lumivane/core/queue';

/** Runs a job when all that were queued under its key have settled. */
export const serial = createQueues();

/** Works on `size` items at a time, and fails only when nothing is under way any more. */
export async function inBatches<T, R>(items: T[], size: number, work: (item: T) => Promise<R>): Promise<R[]> {
  const results: R[] = [];
  for (let start = 0; start < items.length; start += size) {
    for (const outcome of await Promise.allSettled(items.slice(start, start + size).map(work))) {
      if (outcome.status === 'rejected') throw outcome.reason;
      results.push(outcome.value);
    }
  }
  return results;
}
