/** Resolves once the page has had a turn for whatever waits. Unlike a timer, a message is not held back in a hidden window. */
export const nextTurn = (): Promise<void> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => resolve(port1.close());
    port2.postMessage(null);
  });

/**
 * For long work that goes on step by step: gives what to call after each of them, and to wait for where it returns
 * something. So the page is never kept waiting for much longer than `slice` milliseconds.
 */
export function createPauses(slice = 12): () => Promise<void> | undefined {
  let sliceEnd = performance.now() + slice;
  async function pause(): Promise<void> {
    await nextTurn();
    sliceEnd = performance.now() + slice;
  }
  return () => (performance.now() < sliceEnd ? undefined : pause());
}

/** Does long work step by step, while the page goes on answering. */
export async function inSlices<Result>(steps: Iterator<void, Result>): Promise<Result> {
  const pause = createPauses();
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
    const turn = pause();
    if (turn) await turn;
  }
}

/** Does the same work without a pause. */
export function atOnce<Result>(steps: Iterator<void, Result>): Result {
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}
