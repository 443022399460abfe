/*
 * Lets a caller wait on a promise, but no longer than an abort signal or a clock time allows;
 * waitUntil asks isLate first, so nothing is set up when either has already come.
 */
import type { RunOpts } from '../ports.ts';

export const isLate = ({ signal, by }: Pick<RunOpts, 'signal' | 'by'>): boolean =>
  Boolean(signal?.aborted) || (by !== undefined && Date.now() > by);

/** Waits for whichever comes first, never fails, and leaves nothing behind. */
export async function waitUntil(
  promise: Promise<unknown>,
  { signal, by }: Pick<RunOpts, 'signal' | 'by'> = {},
): Promise<void> {
  if (isLate({ signal, by })) return;
  const { promise: over, resolve } = Promise.withResolvers<void>();
  const finish = () => resolve();
  const timer = by === undefined ? undefined : setTimeout(finish, by - Date.now());
  signal?.addEventListener('abort', finish);
  // One handler for both outcomes, so a rejection just ends the wait.
  promise.then(finish, finish);
  await over;
  clearTimeout(timer);
  signal?.removeEventListener('abort', finish);
}
