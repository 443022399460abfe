/** Resolves once the page has had a turn for whatever waits. Unlike a timer, a message is not held back in a hidden window. */
export const nextTurn = (): Promise<void> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => resolve(port1.close());
    port2.postMessage(null);
  });
