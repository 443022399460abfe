import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getLang } from '@lumivane/core/i18n';
import { getFolder } from '@lumivane/runtime';
import {
  type Guest,
  type GuestDownload,
  type GuestPopup,
  type GuestSession,
  startGuests,
} from '@lumivane/runtime/guests';
import { isAuthUrl, keepSessionCookies } from '../../browser/index.ts';
import { isLocalAddress, isWebAddress, mayPopUp } from './page-text.ts';

const PARTITION = 'persist:bots';

export interface SessionEvents {
  /** A page that only its opener's window can hold; it must be shown or closed. */
  popup(guest: Guest, opener?: Guest): void;
  link(url: string, opener?: Guest): void;
  download(download: GuestDownload): void;
}

const keepsOpener = ({ url, features }: GuestPopup): boolean =>
  mayPopUp(url) && (features !== undefined || isAuthUrl(url) || !isWebAddress(url));

/** The one browser of all screens. They share its sign-ins, and the built-in browser has others. */
export async function startBotsBrowser(events: SessionEvents): Promise<GuestSession> {
  const inData = (name: string) => join(getFolder('userData'), 'partitions', name);
  const downloads = inData('bots-incoming');
  await rm(downloads, { recursive: true, force: true });
  const session = await startGuests({
    partition: PARTITION,
    profile: inData('bots'),
    downloads,
    language: getLang() === 'zh' ? 'zh-CN,zh,en' : 'en-US,en',
    unseen: true,
    publicOnly: true,
    judge: ({ url }) => !isLocalAddress(url),
    keepsOpener,
    beforeClose: () => keepCookies(),
  });
  const keepCookies = keepSessionCookies(session);
  session.on('popup', (guest, { opener }) => events.popup(guest, opener));
  session.on('newTab', ({ url, opener }, guest) => {
    if (guest) events.popup(guest, opener);
    else if (isWebAddress(url) && mayPopUp(url)) events.link(url, opener);
  });
  session.on('download', events.download);
  return session;
}
