import { randomUUID } from 'node:crypto';
import { copyFile, cp, mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { onApp } from '../application/index.ts';
import {
  browserProfile,
  type Fields,
  hasDisplay,
  isFull,
  loadHelper,
  type ProtocolEvent,
  reachable,
} from '../browser/index.ts';
import { createEmitter } from '../windows/index.ts';
import { onX11 } from '../x11/index.ts';
import { type Dock, openDock } from './dock.ts';
import { createGuest, isBlank, type OwnGuest, type Surroundings } from './guest.ts';
import { guestHelper, launchGuestBrowser, ownClipboard, withSocketRules } from './launch.ts';
import { createHousing, type Housing } from './surface.ts';
import { cookieFromHelper, cookieToSet, followDownloads, followRequests, type Stranger } from './traffic.ts';
import type { GuestPopup, GuestScript, GuestSession, GuestSessionEvents, GuestSessionOptions } from './types.ts';

/** For how long a blank page that a script opened may wait for its address. */
const BLANK_POPUP_TIME = 30_000;
const ANNOUNCED_WITHIN = 1000;
/** Not the hundreds of files of the browser's own pages, such as its PDF viewer. */
const PAUSED = [{ urlPattern: 'http*' }, { urlPattern: '*', resourceType: 'Document' }];

/**
 * Runs in an extension's page before its scripts. Every page here has a window of its own, so an extension would find
 * itself where it looks for the user's page.
 */
const seeActiveTab = `(active) => {
  const { tabs } = globalThis.chrome ?? {};
  if (!tabs) return;
  const query = tabs.query.bind(tabs);
  tabs.query = (wanted, callback) => {
    const isHere = wanted.currentWindow || wanted.lastFocusedWindow || wanted.windowId === chrome.windows?.WINDOW_ID_CURRENT;
    const found = wanted.active && (isHere || wanted.windowId === undefined) ? tabs.get(active).then((tab) => [tab]) : query(wanted);
    if (!callback) return found;
    found.then(callback);
  };
}`;

/** Starts the browser of one partition. It ends with the application at the latest. */
export async function startGuests(given: GuestSessionOptions): Promise<GuestSession> {
  const profile = browserProfile(given.profile);
  const options = { ...given, profile, downloads: reachable(given.downloads) };
  // The browser would throw away all that web sites have stored.
  if (isFull(options.profile)) throw Object.assign(new Error('The disk is full.'), { code: 'ENOSPC' });
  for (const folder of new Set([given.downloads, options.downloads])) {
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true });
  }
  const dock = !options.unseen && hasDisplay() && onX11() ? await openDock().catch(() => undefined) : undefined;
  const launched = await launchGuestBrowser(options, dock?.windowClass);
  const { browser } = launched;
  const close = () => Promise.race([Promise.try(() => options.beforeClose?.()), sleep(2000)]).finally(browser.close);
  const stopWaiting = onApp('willQuit', (waitFor) => waitFor(close()));
  void browser.ended.then(() => {
    stopWaiting();
    dock?.end();
  });
  try {
    return await createSession(options, launched, close, dock);
  } catch (error) {
    await browser.close();
    throw new Error(`${(error as Error).message}\n${(await browser.ended).said}`.trim());
  }
}

async function createSession(
  options: GuestSessionOptions,
  { browser, userAgent, version }: Awaited<ReturnType<typeof launchGuestBrowser>>,
  close: () => Promise<void>,
  dock?: Dock,
): Promise<GuestSession> {
  const { tell, on } = createEmitter<GuestSessionEvents>();
  const guests = new Set<OwnGuest>();
  const scripts = new Set<GuestScript>();
  const keepers = new Set<Disposable>();
  const find = (test: (own: OwnGuest) => boolean) => guests.values().find(test);
  const ofFrame = (id: string) => find(({ targetId, frames }) => targetId === id || frames.has(id));
  /** By address, what takes over the pages that were asked for. */
  const expected = new Map<string, (targetId: string, sessionId: string) => void>();
  /** By target. */
  const strangers = new Map<string, Stranger>();
  /** What guests have said that they open. */
  const announced = new WeakMap<OwnGuest, GuestPopup>();

  const news = ({ name, value }: { name: string; value: unknown }) => {
    const fields = value as Fields;
    if (name === 'cookie') tell('cookie', cookieFromHelper(fields.cookie), fields.removed);
    else find(({ tabId }) => tabId === fields.tabId)?.hearHelper(name, fields);
  };
  const requests = followRequests(browser, options, ofFrame, strangers);
  const downloads = followDownloads(browser, options.downloads, ofFrame, (download) => tell('download', download));
  const startScripts: Fields[] = [];
  function onRestart(): void {
    clipboard?.forget();
    registerStartScripts(startScripts).catch((error) => console.error(error.message));
  }
  // Set before the first page: later it would miss those that are open.
  const helperFiles = options.publicOnly ? withSocketRules(guestHelper) : guestHelper;
  const [helper] = await Promise.all([
    loadHelper(browser, options.profile, news, { ...helperFiles, onRestart }),
    browser.send('Fetch.enable', { handleAuthRequests: true, patterns: PAUSED }),
    browser.send('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      downloadPath: options.downloads,
      eventsEnabled: true,
    }),
  ]);
  const housing = createHousing(browser, helper, dock);
  const clipboard = dock ? null : ownClipboard(browser, helper);
  const registerStartScripts = (scripts: Fields[]) =>
    helper.evaluate(`chrome.scripting.registerContentScripts(${JSON.stringify(scripts)})`);

  function add(
    targetId: string,
    sessionId: string,
    housed: Promise<Housing>,
    begun?: Parameters<typeof createGuest>[4],
  ) {
    const own = createGuest(around, targetId, sessionId, housed, begun);
    guests.add(own);
    tell('guest', own.guest);
    return { own, started: own.start() };
  }

  const run = (sessionId: string) => browser.send('Runtime.runIfWaitingForDebugger', {}, sessionId).catch(() => {});

  async function greetStranger({ targetId, openerId, url }: Fields, sessionId: string): Promise<void> {
    const opener = find((own) => own.targetId === openerId);
    // The opener's word comes over another connection, and may be late.
    for (const end = Date.now() + ANNOUNCED_WITHIN; opener && !announced.has(opener) && Date.now() < end; )
      await sleep(10);
    const popup = (opener && announced.get(opener)) ?? { url, opener: opener?.guest };
    if (opener) announced.delete(opener);
    if (opener && options.keepsOpener?.(popup))
      return tell('popup', add(targetId, sessionId, housing.adopt(targetId)).own.guest, popup);

    async function keep(url: string, loading = false): Promise<void> {
      const begun = { url: loading ? '' : url, loading };
      const { own, started } = add(targetId, sessionId, housing.adopt(targetId), begun);
      // A page that has no document yet answers only when it gets one.
      await Promise.race([started, sleep(200)]);
      tell('newTab', { ...popup, url }, own.guest);
    }
    // Only this page has what its opener writes into it or has made for it.
    if (opener && isBlank(popup.url)) return keep('about:blank');
    if (popup.url.startsWith('blob:')) return keep(popup.url);

    const timer = setTimeout(meet, BLANK_POPUP_TIME, '').unref();
    async function meet(url: string, method = 'GET'): Promise<boolean> {
      clearTimeout(timer);
      strangers.delete(targetId);
      // The address alone would not send the form again.
      if (url && method !== 'GET') return keep(url, true).then(() => true);
      browser.send('Target.closeTarget', { targetId }).catch(() => {});
      if (url) tell('newTab', { ...popup, url });
      return false;
    }
    strangers.set(targetId, meet);
    await run(sessionId);
    // A web address shows in its first request, which is stopped there.
    if (!isBlank(popup.url) && !/^https?:/.test(popup.url)) await meet(popup.url);
  }

  function hearBrowser({ method, params }: ProtocolEvent): void {
    if (method === 'Target.attachedToTarget' && params.waitingForDebugger) {
      const { targetInfo, sessionId } = params;
      const welcome = expected.get(targetInfo.url);
      expected.delete(targetInfo.url);
      if (welcome) welcome(targetInfo.targetId, sessionId);
      else void greetStranger(targetInfo, sessionId);
    } else if (method === 'Target.detachedFromTarget') {
      const own = find(({ sessionId }) => sessionId === params.sessionId);
      if (own && guests.delete(own)) own.gone(false);
    } else if (method.startsWith('Fetch.')) void requests(method, params);
    else if (method.startsWith('Browser.download')) downloads.hear(method, params);
  }

  browser.on((event) => {
    if (!event.sessionId) return hearBrowser(event);
    const own = find(({ hasPart }) => hasPart(event.sessionId!));
    if (own && event.method === 'Page.windowOpen') {
      const { url, windowFeatures } = event.params;
      announced.set(own, {
        opener: own.guest,
        url,
        ...(!windowFeatures.includes('toolbar') && { features: windowFeatures }),
      });
    } else own?.hear(event);
  });
  void browser.ended.then(() => {
    tell('ended');
    downloads.interrupt();
    for (const own of guests) own.gone(true);
    guests.clear();
  });

  /** A blank page in a new window; `take` gets it before it runs. */
  async function openBlank<T>(
    role: 'pop-up' | 'browser',
    take: (targetId: string, sessionId: string, housed: Promise<Housing>) => T,
  ): Promise<[T, Housing]> {
    const url = `about:blank#${randomUUID()}`;
    const taken = new Promise<T>((resolve) => expected.set(url, (...ids) => resolve(take(...ids, housed))));
    const housed = housing.create({ url }, role);
    return Promise.all([taken, housed]);
  }

  async function lend(file: string): Promise<string> {
    if (reachable(file) === file) return file;
    const copy = join(options.downloads, randomUUID(), basename(file));
    await mkdir(dirname(copy));
    await copyFile(file, copy);
    return copy;
  }

  const setEnabled = async (id: string, on: boolean) =>
    void (await helper.evaluate(`chrome.management.setEnabled(${JSON.stringify(id)}, ${on})`));

  let measured: Promise<void> | undefined;
  const session: GuestSession = {
    partition: options.partition,
    canDock: dock !== undefined,
    clipboard,
    userAgent,
    version,
    on,
    close,
    guests: () => Array.from(guests, ({ guest }) => guest),
    async isInUse() {
      if (guests.size + strangers.size + keepers.size > 0 || downloads.isRunning()) return true;
      // The next start would remove a file that nobody has taken yet.
      const left = await readdir(options.downloads, { withFileTypes: true });
      return left.some((entry) => entry.isFile()) || (await dock?.holdsClipboard()) === true;
    },
    keep() {
      const keeper = { [Symbol.dispose]: () => void keepers.delete(keeper) };
      keepers.add(keeper);
      return keeper;
    },
    async open(extensionPage, active) {
      const [{ own, started }, { docked }] = await openBlank('pop-up', add);
      // An order that is still on its way when the page changes its process is lost.
      await started;
      using _ = await own.guest.keepAwake();
      if (docked) measured ??= housing.measure(docked, own.sessionId).catch(console.error);
      await measured;
      await own.guest.resize({ width: 1280, height: 800, scale: housing.frame.scale });
      if (!extensionPage?.startsWith('chrome-extension://')) return own.guest;
      const tabId = active && find(({ guest }) => guest === active)?.tabId;
      if (tabId !== undefined)
        await own.guest.send('Page.addScriptToEvaluateOnNewDocument', { source: `(${seeActiveTab})(${tabId})` });
      own.navigate(extensionPage);
      return own.guest;
    },
    addScript(script) {
      scripts.add(script);
      return () => void scripts.delete(script);
    },
    cookies: async () => (await browser.send('Storage.getCookies')).cookies,
    setCookies: async (cookies) =>
      void (await browser.send('Storage.setCookies', { cookies: cookies.map(cookieToSet) })),
    async forgetVisits(startTime, url) {
      const range = { startTime, endTime: Date.now() };
      const order = url ? `deleteUrl(${JSON.stringify({ url })})` : `deleteRange(${JSON.stringify(range)})`;
      await helper.evaluate(`chrome.history.${startTime || url ? order : 'deleteAll()'}`);
    },
    async addStartScript(host, source) {
      const id = `start-${startScripts.length + 1}`;
      const when = {
        matches: [`*://${host}/*`],
        allFrames: true,
        runAt: 'document_start',
        persistAcrossSessions: false,
      };
      const script = { id, js: [`${id}.js`], world: 'MAIN', ...when };
      startScripts.push(script);
      await writeFile(join(helper.folder, `${id}.js`), source);
      await registerStartScripts([script]);
    },
    async removeStartScripts() {
      startScripts.length = 0;
      await helper.evaluate('chrome.scripting.unregisterContentScripts()');
    },
    async loadExtension(folder) {
      const path = reachable(folder);
      if (path !== folder) {
        await rm(path, { recursive: true, force: true });
        await cp(folder, path, { recursive: true });
      }
      const { id } = await browser.send('Extensions.loadUnpacked', { path });
      await setEnabled(id, true);
      return id;
    },
    disableExtension: (id) => setEnabled(id, false),
    removeExtension: async (id) => void (await browser.send('Extensions.uninstall', { id })),
  };
  const around: Surroundings = { browser, helper, session, scripts, housing, lend };

  const pages = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'page' }] };
  await browser.send('Target.setAutoAttach', pages);
  // New tabs land in an ordinary window, which would else appear on the desktop.
  if (dock) await openBlank('browser', (_, sessionId) => run(sessionId));
  return session;
}
