/*
 * Connects the application's channels to the built-in browser, its extensions and its ad blocker.
 * The session module is imported on demand through `browser` and `session`, so registering the
 * handlers does not load it; the first request that needs it does. The handlers mostly convert
 * what the sender gave and pass it on.
 */
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, type Sender, showOpenDialog } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { downloads, registerDownloads } from '../downloads/index.ts';
import { hostGuest, registerGuests, viewOf } from '../guests/index.ts';
import { onLook } from '../looks/index.ts';
import { registerSiteSignIn } from '../site-sign-in/index.ts';
import { registerVideoGrab } from '../video-grab/index.ts';
import { browserCfg, changeBrowserCfg } from './settings.ts';

export { keepSessionCookies } from './cookies.ts';
export { isBrowserContents, onBrowserSession } from './partition.ts';
export { isAuthUrl, popupSize } from './popups.ts';

/**
 * Repeated imports yield the same module, so the handlers share one set of extensions and one ad
 * blocker.
 */
const browser = () => import('./session.ts');
const session = async () => (await browser()).browserSession();

export const browserCookies = async () => (await session()).cookies();

/**
 * A sender may have no window, and then there is nowhere to show a page.
 */
function windowOf({ window }: Sender): AppWindow {
  if (!window) throw new Error(tx('网页只能在这台电脑的窗口里打开'));
  return window;
}

function registerExtensions(): void {
  const extensions = async () => (await browser()).extensions;
  handle('ext:list', async () => (await extensions()).list());
  handle('ext:install', async (_, link) => (await extensions()).install(String(link)));
  handle('ext:remove', async (_, id) => (await extensions()).remove(id));
  handle('ext:toggle', async (_, id, on) => (await extensions()).toggle(id, Boolean(on)));
  handle('ext:openPage', async (sender, id, page) => (await browser()).openExtensionPage(windowOf(sender), id, page));
  handle('ext:loadUnpacked', async ({ window }, given) => {
    const title = tx('选择解压好的插件文件夹（里面有 manifest.json）');
    // The dialog opens only if no folder was given; cancelling it leads to null.
    const folder = given ?? (await showOpenDialog(window, { title, folders: true }))[0];
    return folder ? (await extensions()).loadUnpacked(folder) : null;
  });
}

function registerAdblock(): void {
  // Makes the change, if there is one, and then answers with the state that results, so the
  // `adblock:` channels reply alike.
  const after = async (change?: (adblock: Awaited<ReturnType<typeof browser>>['adblock']) => Promise<void>) => {
    const { adblock } = await browser();
    await change?.(adblock);
    return adblock.state();
  };
  handle('adblock:get', () => after());
  // The method is taken off its object here, which works because it relies on enclosed variables
  // and not on `this`.
  handle('adblock:set', (_, on) => after(({ setAdblock }) => setAdblock(Boolean(on))));
  handle('adblock:update', () => after(({ update }) => update()));
  onLook(() => after(({ look }) => look()));
}

/** Installs the requests; the browser itself starts with its first page. */
export function registerBrowser(): void {
  registerGuests();
  handle('guest:open', async (sender) => {
    // Comes first, so that a sender without a window is refused before a browser is started for
    // it.
    const window = windowOf(sender);
    const guest = await (await session()).open();
    hostGuest(guest, window);
    return guest.id;
  });
  handle('web:history', (_, id) => {
    // An unknown id answers false for both.
    const { canBack = false, canForward = false } = viewOf(id)?.guest.state ?? {};
    return { canBack, canForward };
  });
  // Only the sign counts: -3 goes back one page, while 0 or nothing does not move.
  handle('web:go', (_, id, direction) => (direction ? viewOf(id)?.guest.go(direction < 0 ? -1 : 1) : undefined));
  // Only the settings given are changed, so a call without any just reads them. `keepSessions`
  // counts as on until it is switched off.
  handle('browser:settings', async (_, { keepSessions, recordDownloads } = {}) => {
    if (keepSessions !== undefined) changeBrowserCfg({ keepSessions: Boolean(keepSessions) });
    const list = await downloads();
    if (recordDownloads !== undefined) list.setRecord(Boolean(recordDownloads));
    return { keepSessions: browserCfg().keepSessions !== false, recordDownloads: list.isRecording() };
  });
  handle('browser:forgetVisits', async (_, since, url) => (await session()).forgetVisits(since, url));
  registerExtensions();
  registerAdblock();
  registerDownloads();
  registerVideoGrab();
  // Passes the function, not its result, so that registering does not start the browser.
  registerSiteSignIn(session);
}
