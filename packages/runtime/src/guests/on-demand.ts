import type { GuestSession } from './types.ts';

/** Milliseconds. */
const PATIENCE = 5 * 60_000;

/**
 * Gives the browser that `start` starts: on first use, and again once it has ended. It ends some time after its last page,
 * if nothing else needs it, as `isNeeded` may say too.
 */
export function browserOnDemand(
  start: () => Promise<GuestSession>,
  isNeeded: (session: GuestSession) => Promise<boolean> = async () => false,
  patience = PATIENCE,
): () => Promise<GuestSession> {
  let started: Promise<GuestSession> | undefined;
  /** Two browsers can't share a profile. */
  let leaving: Promise<unknown> = Promise.resolve();
  let usedAt = 0;

  function endUnused(session: GuestSession, forget: () => void): void {
    const isBusy = async () => (await session.isInUse()) || isNeeded(session);
    const timer = setInterval(async () => {
      // Who can't tell is just ending.
      if (await isBusy().catch(() => true)) usedAt = performance.now();
      if (performance.now() - usedAt < patience) return;
      clearInterval(timer);
      forget();
      leaving = session.close().catch(() => {});
    }, patience / 10).unref();
    session.on('ended', () => {
      clearInterval(timer);
      forget();
    });
  }

  return () => {
    usedAt = performance.now();
    if (started) return started;
    const own = leaving.then(start);
    const forget = () => {
      if (started === own) started = undefined;
    };
    own.then((session) => endUnused(session, forget), forget);
    started = own;
    return own;
  };
}
