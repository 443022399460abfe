const lastJobs = new Map<string, Promise<unknown>>();

/** Runs a job when all that were queued under its key have settled. */
export function serial<T>(key: string, job: () => Promise<T>): Promise<T> {
  const result = (lastJobs.get(key) ?? Promise.resolve()).then(job);
  const forget = () => void (lastJobs.get(key) === settled && lastJobs.delete(key));
  const settled: Promise<void> = result.then(forget, forget);
  lastJobs.set(key, settled);
  return result;
}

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
