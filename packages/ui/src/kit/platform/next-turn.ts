/** Resolves once the page has had a turn for whatever waits. Unlike a timer, a message is not held back in a hidden window. */
export const nextTurn = (): Promise<void> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => resolve(port1.close());
    port2.postMessage(null);
  });

/** Milliseconds for which the page may be kept waiting. */
const SLICE = 12;

/** Does long work step by step, while the page goes on answering. */
export async function inSlices<Result>(steps: Iterator<void, Result>): Promise<Result> {
  for (let sliceEnd = performance.now() + SLICE; ; ) {
    const { done, value } = steps.next();
    if (done) return value;
    if (performance.now() < sliceEnd) continue;
    await nextTurn();
    sliceEnd = performance.now() + SLICE;
  }
}

/** Does the same work without a pause. */
export function atOnce<Result>(steps: Iterator<void, Result>): Result {
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}
