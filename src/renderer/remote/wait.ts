export const wait = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));

/** The same, but no longer than until the user looks at the page again, or the phone has a network again. */
export async function waitUnlessWoken(ms: number): Promise<void> {
  const over = new AbortController();
  const { promise: woken, resolve } = Promise.withResolvers<void>();
  const look = () => document.hidden || resolve();
  document.addEventListener('visibilitychange', look, over);
  for (const change of ['online', 'pageshow']) addEventListener(change, look, over);
  await Promise.race([wait(ms), woken]);
  over.abort();
}
