/*
 * Carries out a bot's actions on its screen's tabs and hands back page text and pictures with the
 * known secrets masked. Reads, clicks and the like go through `run`: `onTab` passes them to
 * `access.act`, which brings the tab to the front, then the page driver acts and `pageText` masks
 * the result. The driver is loaded on first use and shared by the calls after it. Values join
 * `secrets` through `fillSecret` and `noteSecrets`, and must be there before any output that could
 * show them is built.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserDriver, PageText, ScreenShot } from '@lumivane/ai/bots/ports';
import { mt } from '@lumivane/core/i18n';
import type { PageArgs, PageDriver, PageExpect } from '../../page-driver/index.ts';
import type { Access } from './access.ts';
import { clean, type createNotes, isLocalAddress, isWebAddress } from './page-text.ts';
import { maskedPicture } from './picture.ts';
import type { Secrets } from './secrets.ts';
import { type Tab, type Tabs, visit } from './tabs.ts';

const TITLE_LENGTH = 300;
/** A page that is stuck takes no input either. */
const NOTE_PATIENCE = 1000;
/** Shorter ones, such as a PIN, stand in many a text by chance. */
const SHORTEST_PASSWORD = 6;

export interface BrowserPorts {
  tabs: Tabs;
  notes: ReturnType<typeof createNotes>;
  secrets: Secrets;
  words(text: string, limit?: number): string;
  access: Pick<Access, 'act'>;
  /** A page has changed by what the bot did, and has come to rest. */
  acted(): unknown;
}

const missingTab = (id: string) =>
  new Error(
    mt(
      `没有标签页 ${clean(id, 20)}：先 browser_tabs 看看有哪些`,
      `There is no tab ${clean(id, 20)}: run browser_tabs to see the tabs`,
    ),
  );

/** What the bot's tools and the host's secret cards do on the screen's pages. */
export function createBrowser({ tabs, notes, secrets, words, access, acted }: BrowserPorts) {
  /** Where the latest `open` has landed. */
  let opened: Tab | undefined;

  // A missing or blank name means the active tab. A name that matches no tab throws instead of
  // falling back, so a mistyped id does not act on whichever page is in front.
  function tabFor(named = ''): Tab {
    const id = named.trim();
    const tab = id ? tabs.get(id) : tabs.active();
    if (tab) return tab;
    if (id) throw missingTab(id);
    throw new Error(
      mt(
        '屏幕上没有标签页：先用 browser_open 打开一个网页',
        'There are no tabs on the screen: open a page with browser_open first',
      ),
    );
  }

  async function makeDriver(): Promise<PageDriver> {
    const { pageDriver } = await import('../../page-driver/index.ts');
    const page = ({ id, guest }: Tab) => ({ id, wc: guest, mine: true });
    return pageDriver({
      async resolve(named) {
        const tab = tabFor(named);
        tab.usedAt = Date.now();
        return page(tab);
      },
      list: async () =>
        tabs.all().map(({ id, guest: { state } }) => ({
          ...{ id, url: state.url, title: state.title, mine: true },
          active: id === tabs.active()?.id,
        })),
      async open(url, inNewTab) {
        // Checked before either way of opening, so a refused address reaches neither the current
        // tab nor a new one.
        if (!isWebAddress(url) || isLocalAddress(url))
          throw new Error(
            mt(
              '这个网址打不开：只能打开 http / https 的网页，本机和内网地址也不行',
              'This URL cannot be opened: only http / https pages, and not local or private-network addresses',
            ),
          );
        const current = inNewTab ? undefined : tabs.active();
        // With `inNewTab` there is no `current`, so nothing is reused or closed. Otherwise the tab
        // in front is tried first, and if `visit` reports failure a new tab takes its place. The
        // old one is closed only after `tabs.open` has succeeded, so a failed opening leaves it
        // where it was.
        const isThere = current && (await visit(current, url));
        opened = isThere ? current : await tabs.open(url);
        if (!isThere) void current?.guest.close();
        tabs.activate(opened.id);
        return page(opened);
      },
      acted,
      veil: secrets.hide,
      world: 'isolated',
      bot: true,
      jpeg: 70,
    });
  }
  let driver: Promise<PageDriver> | undefined;
  // The promise is kept, not the driver, so calls that arrive during the first load wait for the
  // same one.
  const pages = () => (driver ??= makeDriver());

  function pageText(text: string, { id, guest: { state } }: Tab): PageText {
    const seen = { url: secrets.hide(state.url), title: words(state.title, TITLE_LENGTH) };
    // Notes are put in before masking, so a secret quoted in a note is hidden as well.
    return { tab: id, ...seen, text: secrets.hide(notes.before(text)) };
  }

  /** What fails may quote the page. */
  async function veiled<T>(action: Promise<T>): Promise<T> {
    return action.catch((error) => {
      const message = secrets.hide(String(error?.message ?? error));
      // An error that needed no masking is passed on as it is, with its type and stack. Otherwise
      // only the masked message goes on, since the old stack would still quote the secret. A
      // thrown plain string has no `message`, so it becomes an Error too.
      throw message === error?.message ? error : new Error(message);
    });
  }

  /** Those who watch see the tab that the bot works on. */
  function onTab<T>(named: string | undefined, action: (id: string) => Promise<T>, atOnce = false): Promise<T> {
    // Activation belongs inside the gated action: outside it, the tab would change before
    // `access.act` lets the bot work.
    const act = async () => {
      const id = named?.trim() ?? '';
      tabs.activate(id);
      return action(id);
    };
    return veiled(access.act(act, atOnce));
  }

  const run = (name: keyof PageDriver['run'], tab: string | undefined, args: PageArgs, expect?: PageExpect) =>
    onTab(tab, async (id) => {
      const text = await (await pages()).run[name]({ ...args, tab: id }, undefined, { expect });
      // Looked up again because the action may have closed its own tab. The text then carries the
      // active tab's address and title, and with no tab left `tabFor` throws.
      return pageText(String(text), tabs.get(id) ?? tabFor());
    });

  async function screenshot(id: string): Promise<ScreenShot> {
    const tab = tabFor(id);
    const driver = await pages();
    await driver.settle(tab.id, 5000);
    // The rectangles go in as a function, so they are measured when `maskedPicture` asks for them,
    // after the page has settled.
    return maskedPicture(tab.guest, () => driver.secretRects(tab.id), secrets.values());
  }

  const driven: BrowserDriver = {
    tabs: () =>
      access.act(async () =>
        tabs.all().map(({ id, guest: { state } }) => ({
          ...{ id, url: secrets.hide(state.url), title: words(state.title, TITLE_LENGTH) },
          active: id === tabs.active()?.id,
        })),
      ),
    open: (url, inNewTab = false) =>
      onTab('', async () => {
        // Cleared first, so that the landing of an earlier `open` is not taken for this one. The
        // driver's `open` callback sets it again.
        opened = undefined;
        const text = await (await pages()).run.browser_open({ url, new_tab: inNewTab });
        return pageText(String(text), opened ?? tabFor());
      }),
    read: (tab, full) => run('browser_read', tab, { full }),
    screenshot: (tab) => onTab(tab, screenshot),
    // This and the next two ask the driver directly, without `access.act` and without bringing the
    // tab to the front. `page` turns a failure into null, while the other two reject.
    describe: async (ref, tab) => (await pages()).describe(ref, tab),
    page: async (tab) => (await pages()).page(tab).catch(() => null),
    focused: async (tab) => (await pages()).focused(tab),
    click: (ref, tab, expect) => run('browser_click', tab, { ref }, { element: expect as PageExpect['element'] }),
    type: (ref, text, options, tab, expect) =>
      run('browser_type', tab, { ref, text, ...options }, { element: expect as PageExpect['element'] }),
    press: (key, tab, expect) => run('browser_press', tab, { key }, { focus: expect as PageExpect['focus'] }),
    scroll: (direction, amount, tab) => run('browser_scroll', tab, { direction, amount }),
    back: (tab) => run('browser_back', tab, {}),
    async fillSecret(ref, value, { tab, expect, submit, signal }) {
      if (signal?.aborted) throw new Error(mt('没填进去：等太久了', 'Not filled: it took too long'));
      const fill = async (id: string) => {
        const driver = await pages();
        // Added before the driver touches the page: if filling fails, `veiled` can already mask
        // the value in the error.
        secrets.add(value);
        const field = expect as NonNullable<PageExpect['element']>;
        return driver.fillSecret(ref, value, { tab: id, expect: field, signal, ...(submit && { submit }) });
      };
      return onTab(tab, fill, true);
    },
  };

  return {
    driver: driven,
    /** Before a person does more on a page: what they have typed into masked fields is not for the bot. */
    async noteSecrets(tab: string, isTyping = false): Promise<void> {
      const late = sleep(NOTE_PATIENCE, [], { ref: false });
      // Waits for the driver no longer than `NOTE_PATIENCE`. A late or failed answer counts as an
      // empty list, so the person is not held up by a stuck page.
      const held = await Promise.race([pages().then((driver) => driver.noteSecrets(tab)), late]).catch(() => []);
      // A value still being typed is incomplete and is not kept. Of the others, "1234" is too
      // short and is skipped, while one of six characters is added.
      if (!isTyping) for (const value of held) if (value.length >= SHORTEST_PASSWORD) secrets.add(value);
    },
    /** Element numbers that the bot has seen mean nothing any more. */
    forgetNumbers: async (tab: string) => driver && (await driver).clear(tab),
  };
}
