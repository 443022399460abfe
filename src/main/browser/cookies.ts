import type { GuestSession } from '@lumivane/runtime/guests';

const KEEP_DAYS = 30;
const DELAY = 1500;

/**
 * Gives cookies without an expiry one, so that sign-ins outlive a restart. They are read again just before: writing
 * back what a change reported could undo a sign-out that followed it. The result does it at once.
 */
export function keepSessionCookies(session: GuestSession, isWanted = () => true): () => Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  async function keep(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    if (!isWanted()) return;
    const expires = Math.floor(Date.now() / 1000) + KEEP_DAYS * 86_400;
    const passing = (await session.cookies()).filter((cookie) => cookie.expires <= 0 && cookie.domain);
    await Promise.allSettled(passing.map((cookie) => session.setCookies([{ ...cookie, expires }])));
  }
  session.on('cookie', ({ expires }, removed) => {
    if (!removed && expires <= 0) timer ??= setTimeout(() => keep().catch(() => {}), DELAY).unref();
  });
  return keep;
}
