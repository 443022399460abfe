import type { Guest, GuestSession } from '@lumivane/runtime/guests';

export const PARTITION = 'persist:browser';

export const isBrowserContents = (guest: Guest): boolean => guest.session.partition === PARTITION;

export const sessionSetUps: ((session: GuestSession) => unknown)[] = [];

/** Runs at each start of the built-in browser, whose first page waits for it. */
export const onBrowserSession = (setUp: (session: GuestSession) => unknown): void => void sessionSetUps.push(setUp);
