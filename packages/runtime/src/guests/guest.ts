/*
 * Keeps the state of one browser page current and carries out orders to it. Protocol events enter
 * through `hear`, which takes dialogs, file choosers and frame news from any session of the page,
 * but loading and history only from the page's own. News from the helper enters through
 * `hearHelper`. Changes from either side pass through `change`, which tells listeners only when a
 * value differs. `start` sets up the session and then lets the waiting page run; `gone` closes the
 * books when the page has ended.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { evaluate, type Fields, type Helper, type Instance, type ProtocolEvent } from '../browser/index.ts';
import { createEmitter } from '../windows/index.ts';
import { followFrames } from './frames.ts';
import { type createHousing, createSurface, type Housing } from './surface.ts';
import type { Guest, GuestDialog, GuestEvents, GuestScript, GuestSession, GuestState } from './types.ts';

/** What the guests of one browser share. */
export interface Surroundings {
  browser: Instance;
  helper: Helper;
  session: GuestSession;
  /**
   * Read again at each new document, so a script added later runs from the next document on. Its
   * `early` source is registered only when a page or a frame with its own session begins.
   */
  scripts: ReadonlySet<GuestScript>;
  housing: ReturnType<typeof createHousing>;
  /** A path by which the browser can open this file. */
  lend(file: string): Promise<string>;
}

/** For how long a page may keep from answering when it is to be left. */
const STUCK_AFTER = 2000;
const RESCUE_EVERY = 250;
/**
 * At one look every 250 ms this makes 24 rounds; after that the load is tried anyway.
 */
const RESCUE_FOR = 6000;
/**
 * Three dialogs are dismissed during one rescue; a round that finds one open after that crashes
 * the page instead.
 */
const MOST_DIALOGS = 3;
const TITLE_DELAY = 250;

/**
 * Counted for the whole module, so ids stay distinct between guests of different browsers.
 */
let count = 0;

export const isBlank = (url: string): boolean => url === '' || url.startsWith('about:blank');

/** An address is shown, saved and told to agents, so it keeps no password that was typed into it. */
export function withoutSignIn(address: string): string {
  // An address that doesn't parse, or has no sign-in, comes back exactly as given instead of in
  // its normalised spelling.
  const url = URL.parse(address);
  return url?.username || url?.password ? Object.assign(url, { username: '', password: '' }).href : address;
}

export type OwnGuest = ReturnType<typeof createGuest>;

/** Takes over a page before its first document from the web. */
export function createGuest(
  around: Surroundings,
  targetId: string,
  sessionId: string,
  housed: Promise<Housing>,
  begun: Pick<GuestState, 'url' | 'loading'> = { url: '', loading: false },
) {
  const { browser, helper } = around;
  const { tell, on } = createEmitter<GuestEvents>();
  const send: Guest['send'] = (method, params) => browser.send(method, params, sessionId);
  const { surface, hearFrame } = createSurface(browser, send, housed, around.housing.frame);
  // Sessions that belong to this guest: the page's own and those of frames that run apart. Workers
  // are never entered, as they are let go at once.
  const parts = new Set<string>();
  const state: GuestState = {
    ...{ title: '', icon: '', error: '', zoom: 1 },
    ...{ canBack: false, canForward: false, crashed: false },
    ...begun,
    url: withoutSignIn(begun.url),
  };
  let isDestroyed = false;
  // False while only the initial blank page is there. Until it turns true, tab readings and moves
  // within the document are ignored and there is nothing to rescue. A guest that begins with an
  // address has it set from the start.
  let hasLoaded = begun.url !== '';
  // Name of the latest network error the helper reported, kept because it may come before or after
  // the error page commits.
  let failure = '';
  let iconUrl = '';
  let isTabDue = false;
  let dialog: GuestDialog | undefined;

  function change(fields: Partial<GuestState>): void {
    // Without this check, repeated readings of the same title or zoom would each count as a
    // change.
    if (Object.entries(fields).every(([name, value]) => state[name as keyof GuestState] === value)) return;
    Object.assign(state, fields);
    tell('state');
  }

  /** The blank page that every guest begins with is no place to go back to. */
  async function neighbours(): Promise<Record<-1 | 1, Fields | undefined>> {
    // With entries blank, A, B and the index at 1, back gives undefined and forward gives B. At
    // index 0 the entry before is undefined too.
    const { currentIndex, entries } = await send('Page.getNavigationHistory');
    const before = entries[currentIndex - 1];
    return { '-1': before && !isBlank(before.url) ? before : undefined, 1: entries[currentIndex + 1] };
  }

  async function readHistory(): Promise<void> {
    const around = await neighbours();
    change({ canBack: around[-1] !== undefined, canForward: around[1] !== undefined });
  }

  async function committed({ url, urlFragment = '', unreachableUrl }: Fields): Promise<void> {
    // The initial blank page must not set `hasLoaded` or be told as a navigation. A blank page
    // reached later does count.
    if (isBlank(url) && !hasLoaded) return;
    // An error page has its own `url`; the address that was asked for is in `unreachableUrl`, and
    // that one is shown. `ERR_FAILED` stands in until the helper names the reason.
    const error = unreachableUrl ? failure || 'ERR_FAILED' : '';
    const address = unreachableUrl ?? (isBlank(url) ? 'about:blank' : url + urlFragment);
    change({ url: withoutSignIn(address), icon: '', error, crashed: false });
    tell('navigated');
    hasLoaded = true;
    await readHistory();
  }

  async function readTab(): Promise<void> {
    const { tabId } = await housed;
    const ask = `Promise.all([chrome.tabs.get(${tabId}), chrome.tabs.getZoom(${tabId})])`;
    const [{ url, title, favIconUrl }, zoom] = (await helper.evaluate(ask)) as [Fields, number];
    // What was asked of the blank page may come when the next one is there.
    if (!hasLoaded || (isBlank(url) && !isBlank(state.url))) return;
    change({ title, zoom });
    // `committed` empties the icon, so after a navigation it is fetched again even if its address
    // is the same as before.
    if (!favIconUrl || (state.icon && favIconUrl === iconUrl)) return;
    const icon = (await helper.evaluate(`iconOf(${JSON.stringify(url)})`)) as string;
    // The page may have moved on while the icon was fetched. `state.url` holds no sign-in, so the
    // tab's address must lose its own before the two are compared.
    if (withoutSignIn(url) !== state.url) return;
    iconUrl = favIconUrl;
    change({ icon });
  }

  /** A page may change its title all the time, and windows save each one. */
  function readTabSoon(): void {
    // The first call sets the timer and later ones don't restart it, so a title that changes
    // without pause is still read. The flag falls before the reading, so news that comes during it
    // leads to another.
    if (isTabDue) return;
    isTabDue = true;
    setTimeout(() => {
      isTabDue = false;
      readTab().catch(() => {});
    }, TITLE_DELAY).unref();
  }

  function closeDialog(): void {
    // Cleared before listeners are told, so a second call, such as from `gone` after a crash,
    // tells nothing.
    const closed = dialog;
    dialog = undefined;
    if (closed) tell('dialogClosed', closed);
  }

  function openDialog({ type, url, message, defaultPrompt = '' }: Fields, part: string): void {
    const own: GuestDialog = {
      ...{ kind: type, url, message, preset: defaultPrompt },
      answer(accept, promptText) {
        // An answer to a dialog that has closed or been replaced does nothing, or it would settle
        // the wrong one. It goes to the session that opened the dialog, which may be a frame's.
        if (dialog === own) browser.send('Page.handleJavaScriptDialog', { accept, promptText }, part).catch(() => {});
      },
    };
    dialog = own;
    tell('dialog', own);
  }

  /** Of the page, or of a frame that runs apart from it. */
  function begin(part: string): Promise<unknown> {
    parts.add(part);
    const filter = [{ type: 'iframe' }, { type: 'worker' }];
    const attach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter };
    // The order counts: `runIfWaitingForDebugger` goes last, so that interception and early
    // scripts are asked for before the page's own code runs. One refused command doesn't hold up
    // the others.
    return Promise.allSettled([
      browser.send('Page.enable', {}, part),
      browser.send('Page.setInterceptFileChooserDialog', { enabled: true }, part),
      browser.send('Target.setAutoAttach', attach, part),
      part === sessionId && send('Inspector.enable'),
      ...Array.from(around.scripts, ({ world: worldName, early: source }) => {
        return source && browser.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName }, part);
      }),
      browser.send('Runtime.runIfWaitingForDebugger', {}, part),
    ]);
  }

  /** Workers wait too, whether anybody attaches to them or not. */
  function letGo(worker: string): void {
    browser.send('Runtime.runIfWaitingForDebugger', {}, worker).catch(() => {});
    browser.send('Target.detachFromTarget', { sessionId: worker }).catch(() => {});
  }

  async function hearPage({ method, params }: ProtocolEvent): Promise<void> {
    // The main frame's id equals the target's id. Events carry it either as `frameId` or within
    // `frame`; screencast and crash events are handled before the check because they concern the
    // whole page.
    const isMain = (params.frameId ?? params.frame?.id) === targetId;
    if (method === 'Page.screencastFrame') hearFrame(params);
    else if (method === 'Inspector.targetCrashed') {
      closeDialog();
      change({ crashed: true, loading: false });
    } else if (!isMain) return;
    else if (method === 'Page.frameStartedLoading') change({ loading: true });
    else if (method === 'Page.frameNavigated') await Promise.all([committed(params.frame), readTab()]);
    else if (method === 'Page.frameStoppedLoading') {
      change({ loading: false });
      await Promise.all([readHistory(), readTab()]);
    } else if (method === 'Page.navigatedWithinDocument' && hasLoaded) {
      change({ url: withoutSignIn(params.url) });
      await readHistory();
    }
  }

  /**
   * A script that never returns, such as a loop of dialogs, would keep the next document out for good. It must end
   * before the load begins: from then on no order reaches the old document.
   */
  async function rescue(): Promise<void> {
    if (!hasLoaded || state.crashed) return;
    // Any answer, even a failure, settles this to an array, which is truthy, while the sleep gives
    // null. So the race below tells a page that answers from one that is stuck.
    const answer = Promise.allSettled([send('Runtime.evaluate', { expression: '0' })]);
    let dismissed = 0;
    // Each round first waits up to 250 ms. Loading is stopped after the first, open dialogs are
    // dismissed one per round, and from the ninth round, with no dialog open, the running script
    // is terminated.
    for (let waited = 0; waited < RESCUE_FOR; waited += RESCUE_EVERY) {
      if ((await Promise.race([answer, sleep(RESCUE_EVERY, null, { ref: false })])) || state.crashed) return;
      // Nor does one reach it while an earlier load is on its way.
      if (waited === 0) send('Page.stopLoading').catch(() => {});
      // A script hears no order between two dialogs; only the end of its process stops it.
      if (dialog && ++dismissed > MOST_DIALOGS) send('Page.crash').catch(() => {});
      else if (dialog) dialog.answer(false);
      else if (waited >= STUCK_AFTER) send('Runtime.terminateExecution').catch(() => {});
    }
  }

  function navigate(url: string): void {
    change({ loading: true });
    // It answers only when the load has got somewhere; how it went shows in the state.
    send('Page.navigate', { url }).catch(() => change({ loading: false }));
  }

  const guest: Guest = {
    ...surface,
    id: ++count,
    session: around.session,
    state,
    send,
    on,
    isDestroyed: () => isDestroyed,
    async load(url) {
      // Checked before `rescue`, so a refused address leaves the current page untouched.
      const address = URL.parse(url);
      if (!address || !(/^https?:$/.test(address.protocol) || address.href === 'about:blank'))
        throw new Error(`Not a web address: ${url}`);
      await rescue();
      navigate(address.href);
    },
    async go(step) {
      const entry = (await neighbours())[step];
      if (!entry) return;
      await rescue();
      await send('Page.navigateToHistoryEntry', { entryId: entry.id });
    },
    async reload(ignoreCache = false) {
      await rescue();
      send('Page.reload', { ignoreCache }).catch(() => {});
    },
    stop: async () => void (await send('Page.stopLoading')),
    // The plus sign turns the factor into a number before it becomes part of the script text. The
    // state follows when the helper reports the new zoom.
    setZoom: async (factor) => void (await helper.evaluate(`chrome.tabs.setZoom(${(await housed).tabId}, ${+factor})`)),
    async close() {
      // A failure to undock must not keep the page from being closed.
      await surface.dock(null).catch(() => {});
      await browser.send('Target.closeTarget', { targetId }).catch(() => {});
    },
    async evaluate(expression, { world, userGesture } = {}) {
      // Without a world name the context stays undefined and the expression runs among the page's
      // own scripts.
      const isolated = world && (await send('Page.createIsolatedWorld', { frameId: targetId, worldName: world }));
      const contextId = isolated ? isolated.executionContextId : undefined;
      return evaluate(browser, sessionId, expression, { contextId, userGesture });
    },
  };
  const frames = followFrames(browser, guest, around.scripts);

  const own = {
    guest,
    targetId,
    sessionId,
    frames,
    tabId: undefined as number | undefined,
    tell,
    navigate,
    start: () => begin(sessionId),
    hasPart: (part: string) => parts.has(part),

    hear(event: ProtocolEvent): void {
      const { method, params } = event;
      const part = event.sessionId!;
      // Goes first, so that whoever hears `navigated` already finds the new document among the
      // frames.
      frames.hear(event);
      if (method === 'Target.attachedToTarget') {
        if (params.targetInfo.type === 'worker') letGo(params.sessionId);
        else void begin(params.sessionId);
      } else if (method === 'Target.detachedFromTarget') parts.delete(params.sessionId);
      else if (method === 'Page.javascriptDialogOpening') openDialog(params, part);
      else if (method === 'Page.javascriptDialogClosed') closeDialog();
      else if (method === 'Page.fileChooserOpened') {
        const { backendNodeId, mode } = params;
        async function choose(chosen: string[]): Promise<void> {
          // Paths are lent first, because the browser may not be able to open the originals. The
          // node id belongs to the session that reported it, so the files go to `part` and not
          // always to the page.
          const files = await Promise.all(chosen.map(around.lend));
          await browser.send('DOM.setFileInputFiles', { files, backendNodeId }, part);
        }
        tell('fileChooser', { multiple: mode === 'selectMultiple', choose });
      } else if (part === sessionId) hearPage(event).catch(() => {});
    },

    hearHelper(name: string, news: Fields): void {
      if (name === 'tab') readTabSoon();
      else if (name === 'zoom') change({ zoom: news.newZoomFactor });
      else if (name === 'failure' && news.error !== 'net::ERR_ABORTED') {
        failure = news.error.replace('net::', '');
        if (state.error) change({ error: failure });
      } else if (name === 'response') {
        const isMainFrame = news.type === 'main_frame';
        if (isMainFrame) failure = '';
        // Names are lowercased and the list is reversed, since the last entry of a name wins in
        // `fromEntries`. Of `A: 1` and `a: 2`, the result keeps 1, the first one sent.
        const named = news.responseHeaders.map(({ name, value = '' }: Fields) => [name.toLowerCase(), value]);
        const headers = Object.fromEntries(named.reverse());
        tell('response', { url: news.url, method: news.method, status: news.statusCode, isMainFrame, headers });
      }
    },

    gone(lost: boolean): void {
      isDestroyed = true;
      closeDialog();
      // The housing may still be pending, may have failed or may hold no docked window; a window
      // that arrives late is still disposed of.
      housed.then(({ docked }) => docked?.dispose()).catch(() => {});
      tell('closed', lost);
    },
  };
  // A guest that gets no housing is closed, as it would have no tab to read from or zoom.
  housed.then(({ tabId }) => (own.tabId = tabId), guest.close);
  return own;
}
