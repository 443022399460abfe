import type { Calls } from './calls.ts';
import { wait } from './wait.ts';

const CHECK_MS = 1000;
/** How long an idle line may take to answer before it counts as dead. */
const ECHO_MS = 5000;
/** After so long without a word, a line on which something is asked is tried. */
const SILENCE_MS = 8000;

/** Notices lines that have ended without a word. To be called whenever something comes. */
export function watchLine(
  socket: () => WebSocket | undefined,
  abandon: (socket: WebSocket) => void,
  calls: Calls,
): () => void {
  let heard = 0;
  let heardAt = Date.now();
  let isTrying = false;

  /** Nobody tells a phone that was locked, or that has left its network, that its line has ended meanwhile. */
  async function tryLine(): Promise<void> {
    const tried = socket();
    if (!tried || document.hidden) return;
    if (!navigator.onLine) return abandon(tried);
    const before = heard;
    tried.send(JSON.stringify({ id: calls.newId(), ch: 'chat:windowCount', a: [] }));
    await wait(ECHO_MS);
    if (socket() === tried && heard === before) abandon(tried);
  }
  // Nor that its computer sleeps, or that a router has dropped the line.
  setInterval(() => {
    if (isTrying || !calls.isWaiting() || Date.now() - heardAt < SILENCE_MS) return;
    isTrying = true;
    void tryLine().finally(() => {
      isTrying = false;
    });
  }, CHECK_MS);
  document.addEventListener('visibilitychange', tryLine);
  for (const change of ['online', 'offline', 'pageshow']) addEventListener(change, tryLine);

  return () => {
    heard++;
    heardAt = Date.now();
  };
}
