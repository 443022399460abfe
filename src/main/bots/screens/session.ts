import { lookup } from 'node:dns/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isPrivateIp } from '@lumivane/ai/guard';
import { webLanguages } from '@lumivane/core/i18n';
import { getFolder } from '@lumivane/runtime';
import {
  browserOnDemand,
  type Guest,
  type GuestDownload,
  type GuestPopup,
  type GuestRequest,
  type GuestSession,
  startGuests,
} from '@lumivane/runtime/guests';
import { isAuthUrl, keepSessionCookies } from '../../browser/index.ts';
import { prepareViews, viewOf } from '../../guests/index.ts';
import { isLocalAddress, isWebAddress, mayPopUp } from './page-text.ts';

const PARTITION = 'persist:bots';
const LOOKUP_PATIENCE = 500;

export interface SessionEvents {
  /** A page that only its opener's window can hold; it must be shown or closed. */
  popup(guest: Guest, popup: GuestPopup): void;
  link(url: string, popup: GuestPopup): void;
  download(download: GuestDownload): void;
}

const keepsOpener = ({ url, features }: GuestPopup): boolean =>
  mayPopUp(url) && (features !== undefined || isAuthUrl(url) || !isWebAddress(url));

/** A name that leads to this computer or its network. */
async function hidesLocalAddress(host: string): Promise<boolean> {
  const found = await Promise.race([
    lookup(host, { all: true }).catch(() => []),
    sleep(LOOKUP_PATIENCE, [], { ref: false }),
  ]);
  return found.some(({ address }) => isPrivateIp(address, { resolved: true }));
}

/** What pages ask for is checked by the browser where it connects; what the bot opens itself is not. */
const judge = async ({ url, isMainFrame }: GuestRequest): Promise<boolean> =>
  !isLocalAddress(url) && !(isMainFrame && (await hidesLocalAddress(new URL(url).hostname)));

async function start(events: SessionEvents): Promise<GuestSession> {
  const inData = (name: string) => join(getFolder('userData'), 'partitions', name);
  const session = await startGuests({
    partition: PARTITION,
    profile: inData('bots'),
    downloads: inData('bots-incoming'),
    language: webLanguages(),
    unseen: true,
    publicOnly: true,
    forgetful: true,
    ...{ judge, keepsOpener },
    beforeClose: () => keepCookies(),
  });
  const keepCookies = keepSessionCookies(session);
  // Only those that the owner has opened in a window.
  prepareViews(session, ({ id }) => viewOf(id) !== undefined);
  session.on('popup', events.popup);
  session.on('newTab', (popup, guest) => {
    if (guest) events.popup(guest, popup);
    else if (isWebAddress(popup.url) && mayPopUp(popup.url)) events.link(popup.url, popup);
  });
  session.on('download', events.download);
  return session;
}

/** The one browser of all screens. They share its sign-ins, and the built-in browser has others. */
export const botsBrowser = (events: SessionEvents): (() => Promise<GuestSession>) =>
  browserOnDemand(() => start(events));
