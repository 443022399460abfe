export type Queue = <Result>(job: () => Result | Promise<Result>) => Promise<Result>;

/** Runs jobs one after another. A failure only reaches its own caller. */
export function createQueue(): Queue {
  let last: Promise<unknown> = Promise.resolve();
  return (job) => {
    const result = last.then(job);
    last = result.catch(() => {});
    return result;
  };
}
