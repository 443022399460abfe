/*
 * Starts the built-in browser's session when it is first needed and connects it to the
 * application's windows, downloads, printing, extensions and cookies. `browserSession` goes
 * through `browserOnDemand` to `start`, which runs `begin` and rewords its errors for the user.
 * `begin` opens the session, registers its listeners, and then waits for the set-up steps before
 * it hands the session out. New pages come back through `followPopups`, which finds them a window
 * or closes them.
 */
import { join } from 'node:path';
import type { GuestWindow } from '@lumivane/core/channels';
import { tx, webLanguages } from '@lumivane/core/i18n';
import { type AppWindow, focusedWindow, getFolder } from '@lumivane/runtime';
import { browserOnDemand, type Guest, type GuestPopup, type GuestSession, startGuests } from '@lumivane/runtime/guests';
import { sendTo } from '../channels/index.ts';
import { takeDownload } from '../downloads/index.ts';
import { hostGuest, prepareViews, shownGuest, viewOf, wantsBackgroundTab } from '../guests/index.ts';
import { sniff } from '../video-grab/index.ts';
import { createAdblock } from './adblock.ts';
import { dropKeptCookies, isPassing, keepSessionCookies } from './cookies.ts';
import { createExtensions } from './extensions.ts';
import { PARTITION, sessionSetUps } from './partition.ts';
import { isAuthUrl, popupSize } from './popups.ts';
import { printAsPdf } from './print.ts';
import { browserCfg, changeBrowserCfg } from './settings.ts';

const LEGACY_TRANSLATE_EXT = 'bpoadfkcbjbfhfodiogcnhhhpibjhbnh';
const PAGE_SIZES = { popup: { width: 420, height: 600 }, options: { width: 900, height: 700 } };

const inData = (...path: string[]) => join(getFolder('userData'), ...path);

export const adblock = createAdblock(inData('adblock-engine.bin'));
/**
 * `browserSession` is hoisted, so it can be handed over here, but calling it before `browser` is
 * initialised further down would throw.
 */
export const extensions = createExtensions({ folder: inData('extensions'), session: browserSession, fetch });

/**
 * Only a view's own answer can refuse: a download without a guest, or from a guest without a view,
 * gets undefined here and so counts as allowed.
 */
const mayDownload = async (guest?: Guest) => (guest && (await viewOf(guest.id)?.mayDownload())) ?? true;
const hostOf = ({ opener }: GuestPopup) => (opener && viewOf(opener.id)?.window) ?? focusedWindow();

function showInWindow(guest: Guest, window: AppWindow, look: Omit<GuestWindow, 'guest'>): void {
  hostGuest(guest, window);
  sendTo(window, 'browser:window', { guest: guest.id, ...look });
}

export async function openExtensionPage(window: AppWindow, id: string, page: 'popup' | 'options'): Promise<void> {
  const { url, title } = await extensions.pageOf(id, page);
  const guest = await (await browserSession()).open(url, shownGuest(window));
  showInWindow(guest, window, { title, ...PAGE_SIZES[page], ...(page === 'popup' && { isPopup: true }) });
}

function followPopups(session: GuestSession): void {
  // Without a window to stand in, the guest is closed, or it would go on running unseen.
  session.on('popup', (guest, popup) => {
    const window = hostOf(popup);
    if (window) showInWindow(guest, window, { title: tx('登录'), ...popupSize(popup.features) });
    else void guest.close();
  });
  session.on('newTab', (popup, guest) => {
    const clicked = wantsBackgroundTab();
    // Where no opener is named, the guest of the background click takes its place, so the tab
    // still finds that guest's window and counts as a background tab.
    const { url, opener = clicked } = popup;
    const window = hostOf({ url, opener });
    const background = clicked !== undefined && clicked === opener;
    if (window && guest) hostGuest(guest, window);
    // A tab that already has a guest is announced whatever its address. One with only an address
    // must be http or https, so `mailto:` opens nothing.
    if (window && (guest || /^https?:/.test(url)))
      sendTo(window, 'browser:popup', url, opener?.id, background, guest?.id);
    else void guest?.close();
  });
}

/** A page often opens an empty tab only to send it to a file. */
async function closeUnused(guest?: Guest): Promise<void> {
  // This also ends the call where there is no guest, since undefined differs from the address too.
  if (guest?.state.url !== 'about:blank') return;
  if (await guest.evaluate('!document.body?.hasChildNodes()', { world: 'download' })) await guest.close();
}

async function loadExtensions(session: GuestSession): Promise<void> {
  if (!browserCfg().legacyTranslateRemoved) {
    await extensions.remove(LEGACY_TRANSLATE_EXT).catch((error) => console.error(tx('卸载旧翻译插件失败：'), error));
    // Set after a failed removal as well, so later starts don't try again.
    changeBrowserCfg({ legacyTranslateRemoved: true });
  }
  await extensions.loadAll(session);
}

const keepsSignIns = () => browserCfg().keepSessions !== false;

async function begin(): Promise<GuestSession> {
  const downloads = inData('partitions', 'incoming');
  const session = await startGuests({
    partition: PARTITION,
    profile: inData('partitions', 'browser'),
    downloads,
    language: webLanguages(),
    judge: adblock.judge,
    keepsOpener: ({ url, features }) => features !== undefined || isAuthUrl(url),
    // `keepCookies` needs the session that this very call returns, so the arrow looks it up only
    // on closing.
    beforeClose: () => keepCookies(),
  });
  const keepCookies = keepSessionCookies(session, keepsSignIns);
  session.on('download', (download) => {
    takeDownload(download, mayDownload(download.guest));
    closeUnused(download.guest).catch(() => {});
  });
  session.on('guest', sniff);
  prepareViews(session);
  printAsPdf(session, downloads, mayDownload);
  followPopups(session);
  const steps = [adblock.attach, loadExtensions, ...(keepsSignIns() ? [] : [dropKeptCookies]), ...sessionSetUps];
  // `Promise.try` turns a synchronous throw into a rejection, and each step has its own catch. A
  // failing step is therefore logged without stopping the others or the start.
  await Promise.all(steps.map((step) => Promise.try(step, session).catch(console.error)));
  return session;
}

const start = () =>
  begin().catch(({ code, message: said }) => {
    const message = code === 'ENOSPC' ? tx('磁盘满了，请腾出一些空间') : said;
    throw new Error(tx('内置浏览器没能启动：{message}', { message }));
  });

/** Sign-ins that last only as long as the browser. */
const holdsSignIns = async (session: GuestSession) => !keepsSignIns() && (await session.cookies()).some(isPassing);

const browser = browserOnDemand(start, holdsSignIns);

/** The built-in browser, started if it isn't there. */
export function browserSession(): Promise<GuestSession> {
  return browser();
}
