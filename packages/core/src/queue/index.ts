export type Queue = <Result>(job: () => Result | Promise<Result>) => Promise<Result>;

/** Runs jobs one after another. A failure only reaches its own caller. */
export function createQueue(): Queue {
  return createSharedQueue().alone;
}

/** As above; but what is given as `together` begins in its order without waiting for others of its kind to end. */
export function createSharedQueue(): { alone: Queue; together: Queue } {
  let opened: Promise<unknown> = Promise.resolve();
  let ended = opened;
  return {
    alone(job) {
      const result = ended.then(job);
      opened = result.catch(() => {});
      ended = opened;
      return result;
    },
    together(job) {
      const result = opened.then(job);
      const before = ended;
      ended = result.catch(() => {}).then(() => before);
      return result;
    },
  };
}

/** A queue for each key. Jobs of different keys don't wait for each other. */
export function createQueues(): <Result>(key: string, job: () => Result | Promise<Result>) => Promise<Result> {
  const last = new Map<string, Promise<unknown>>();
  return (key, job) => {
    const result = (last.get(key) ?? Promise.resolve()).then(job);
    const forget = () => void (last.get(key) === settled && last.delete(key));
    const settled: Promise<void> = result.then(forget, forget);
    last.set(key, settled);
    return result;
  };
}
