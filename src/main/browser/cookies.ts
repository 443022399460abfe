import type { GuestCookie, GuestSession } from '@lumivane/runtime/guests';

const KEEP_DAYS = 30;
const DELAY = 1500;
/** This fraction of a second tells an expiry given here from one that the site has given. */
const MARK = 0.424242;

const isKept = ({ expires }: GuestCookie): boolean => Math.abs((expires % 1) - MARK) < 5e-6;

/** Of itself it would end with the browser. */
export const isPassing = (cookie: GuestCookie): boolean => cookie.expires <= 0 || isKept(cookie);

/** Ends the sign-ins that have outlived a restart, for whoever no longer wants that. */
export async function dropKeptCookies(session: GuestSession): Promise<void> {
  const kept = (await session.cookies()).filter(isKept);
  await Promise.allSettled(kept.map((cookie) => session.setCookies([{ ...cookie, expires: 1 }])));
}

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
    const expires = Math.floor(Date.now() / 1000) + KEEP_DAYS * 86_400 + MARK;
    const passing = (await session.cookies()).filter((cookie) => cookie.expires <= 0 && cookie.domain);
    await Promise.allSettled(passing.map((cookie) => session.setCookies([{ ...cookie, expires }])));
  }
  session.on('cookie', ({ expires }, removed) => {
    if (!removed && expires <= 0) timer ??= setTimeout(() => keep().catch(() => {}), DELAY).unref();
  });
  return keep;
}
