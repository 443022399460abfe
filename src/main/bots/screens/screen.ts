/*
 * Holds one bot's screen, a set of browser tabs that can be put to sleep and woken. Waking asks
 * for room, opens the saved tabs again and sets the status to live; dozing takes a last picture,
 * turns the open tabs back into saved addresses and closes them. Access tells who holds the
 * screen, and a person's input reaches a page through the queue only while they hold it. Much of
 * this waits for pages, so the code checks again after a wait whether the screen is still open,
 * live or in use.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { BotScreen } from '@lumivane/ai/bots/ports';
import type { BotId, ScreenState } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import type { Guest } from '@lumivane/runtime/guests';
import { cdpInput } from '../../guests/index.ts';
import { closedScreen, createAccess } from './access.ts';
import { createBrowser } from './browser.ts';
import { createFrames, type Frame } from './frames.ts';
import { createInputQueue, SIZE } from './input.ts';
import { drawLists } from './lists.ts';
import { clean, createNotes, isWebAddress } from './page-text.ts';
import { createSecrets } from './secrets.ts';
import type { StoredScreen } from './stored.ts';
import { createTabs, type Tab } from './tabs.ts';

export interface Surroundings {
  openPage(): Promise<Guest>;
  /** Calls `begin` once there is room for one more; may put another screen to sleep, or fail since none may. */
  makeRoom(begin: () => void): Promise<void>;
  isQuitting(): boolean;
  /** `now`: whoever watches should know before anything else happens. */
  changed(bot: BotId, now?: boolean): void;
  /** Where the counts of hand-backs begin in this process, so that none of an earlier one can match. */
  firstGeneration: number;
  log(tag: string, ...values: unknown[]): void;
}

const LAST_PATIENCE = 1800;

export type OwnScreen = ReturnType<typeof createScreen>;

export function createScreen(botId: BotId, around: Surroundings, stored?: StoredScreen) {
  let status: ScreenState['status'] = 'asleep';
  let failure: string | undefined;
  let isClosed = false;
  // What the next wake opens, and what state() lists while the screen is neither live nor
  // starting. It is emptied only once the start has succeeded, so a failed one can be tried again
  // with the same tabs.
  let saved = stored?.tabs ?? [];
  let savedActive = stored?.active;
  /** By tab, in full: what is told and stored leaves out secrets. */
  let addresses = new Map<string, string>();
  let generation = around.firstGeneration;
  let usedAt = Date.now();
  let last: Frame | null = null;
  let waking: Promise<void> | undefined;
  let dozing: Promise<void> | undefined;

  const frames = createFrames();
  const notes = createNotes();
  const secrets = createSecrets();
  const words = (text: string, limit?: number) => clean(secrets.hide(text), limit);
  const changed = (now = false) => around.changed(botId, now);
  function used(): void {
    usedAt = Date.now();
  }
  const isGone = () => isClosed || around.isQuitting();
  const isLive = () => status === 'live' && !isGone();

  // The callbacks here and in access name constants declared further down, such as inputs and
  // browser, so they may run only after createScreen has passed those lines. What is handed over
  // directly, like frames.show, has to stand above.
  const tabs = createTabs(
    {
      ...{ open: around.openPage, note: notes.add, words, changed, shown: frames.show, isLive },
      lost: () => sleepNow(),
      arrived: (guest) => access.holder() !== 'bot' && drawLists(guest, true),
    },
    stored?.next,
  );

  const access = createAccess(
    {
      isClosed: isGone,
      isAwake: () => status === 'live' && !dozing,
      wake: () => wake(),
      async handedBack() {
        generation++;
        inputs.clear();
        // A failure here rejects before the lists are switched back and the numbers forgotten,
        // whereas a failure to forget numbers stops nothing.
        await Promise.all(tabs.all().map(({ id }) => browser.noteSecrets(id)));
        for (const { guest } of tabs.all()) drawLists(guest, false);
        await Promise.allSettled(tabs.all().map(({ id }) => browser.forgetNumbers(id)));
        if (status === 'live') void takeLast();
      },
      ...{ used, changed },
    },
    stored?.holder,
  );

  const inputs = createInputQueue<Tab>({
    // Asked again when an event's turn comes, since the person may have given the screen back or
    // the tab may have closed while it waited. Undefined drops the event.
    pageOf(tab, client) {
      const holder = access.holder();
      const isTheirs = holder !== 'bot' && holder.client === client && status === 'live';
      return isTheirs && tabs.get(tab.id) === tab && !tab.guest.isDestroyed() ? cdpInput(tab.guest) : undefined;
    },
    async before({ id }, event) {
      if (event.t !== 'text' && event.kind !== 'down') return;
      // The queue waits for this before it sends the click, key or text, which may take the page
      // elsewhere. The second argument is true for text and for one-character keys: 'a' gives
      // true, 'Enter' false.
      await browser.noteSecrets(id, event.t === 'text' || (event.t === 'key' && event.key.length === 1));
    },
    log: (text) => around.log('input', botId, text),
  });

  async function takeLast(): Promise<void> {
    const guest = tabs.active()?.guest;
    if (!guest || status !== 'live') return;
    const jpeg = await guest.capture('jpeg', 70).catch(() => undefined);
    if (!jpeg?.length || tabs.active()?.guest !== guest) return;
    last = { jpeg, ...SIZE, at: Date.now() };
    changed();
  }

  const openTabs = () =>
    tabs.all().map(({ id, guest: { state } }) => ({
      id,
      url: state.url === 'about:blank' ? '' : secrets.hide(state.url),
      title: words(state.title),
    }));

  function remember(): void {
    saved = openTabs().filter(({ url }) => isWebAddress(url));
    // Reopening prefers these, because a saved address has ••• where a secret stood and would lead
    // elsewhere.
    addresses = new Map(tabs.all().map(({ id, guest }) => [id, guest.state.url]));
    const { id } = tabs.active() ?? {};
    // An active tab that was not kept, such as an empty page, gives way to the first kept one.
    savedActive = saved.some((tab) => tab.id === id) ? id : saved[0]?.id;
  }

  /** Keeps the tabs' addresses and nothing that runs. */
  function sleepNow(): Promise<void> {
    remember();
    status = 'asleep';
    inputs.clear();
    const closed = tabs.closeAll();
    frames.endAll();
    changed();
    return closed;
  }

  async function openSaved(): Promise<void> {
    // With nothing saved, one empty page is opened, so that there is a first tab to activate
    // below.
    const wanted = saved.length > 0 ? saved : [{ url: '', id: undefined }];
    for (const { url, id } of wanted) {
      await tabs.open(addresses.get(id ?? '') ?? url, id);
      if (isGone()) throw closedScreen();
    }
    tabs.activate(tabs.get(savedActive ?? '')?.id ?? tabs.all()[0]!.id);
  }

  async function start(): Promise<void> {
    await dozing;
    if (status === 'live') return;
    if (isGone()) throw closedScreen();
    // The screen may have closed while it waited for room, hence the second check. The status
    // changes in the same call that grants the room.
    await around.makeRoom(() => {
      if (isGone()) throw closedScreen();
      status = 'starting';
      failure = undefined;
    });
    around.changed(botId, true);
    try {
      await openSaved();
    } catch (error) {
      await tabs.closeAll();
      if (!isGone()) {
        status = 'error';
        failure = words((error as Error).message, 300);
      }
      changed();
      throw error;
    }
    saved = [];
    savedActive = undefined;
    generation++;
    status = 'live';
    used();
    changed();
  }

  function wake(): Promise<void> {
    if (status === 'live' && !dozing) return Promise.resolve();
    // Callers that come while a start is under way share its promise. It is cleared after a
    // failure too, so the next call starts afresh.
    waking ??= start().finally(() => {
      waking = undefined;
    });
    return waking;
  }

  async function fallAsleep(): Promise<void> {
    // A page that does not answer holds up sleep for 1.8 seconds at most.
    await Promise.race([takeLast(), sleep(LAST_PATIENCE, undefined, { ref: false })]);
    // Someone may have begun to use the screen during the last picture, and then it stays awake.
    if (status === 'live' && !access.isBusy()) await sleepNow();
  }

  function doze(): Promise<void> {
    if (status !== 'live') return Promise.resolve();
    dozing ??= fallAsleep().finally(() => {
      dozing = undefined;
    });
    return dozing;
  }

  const browser = createBrowser({
    ...{ tabs, notes, secrets, words, access },
    acted: () => takeLast(),
  });

  function state(): ScreenState {
    const isOpen = status === 'live' || status === 'starting';
    const active = isOpen ? tabs.active()?.id : savedActive;
    const busy = access.leasedBy();
    return {
      botId,
      status,
      holder: access.holder(),
      size: { ...SIZE },
      tabs: isOpen ? openTabs() : saved,
      ...(active && { active }),
      ...(last && { lastAt: last.at }),
      ...(busy && { busy }),
      ...(failure && { error: failure }),
    };
  }

  const screen: BotScreen = {
    id: `screen:${botId}`,
    botId,
    state,
    lease: access.lease,
    gen: () => generation,
    browser: browser.driver,
    frames: (wish) => frames.stream(wish, isLive),
    last: () => last,
    control: {
      holder: access.holder,
      async take(person) {
        await access.take(person);
        for (const { guest } of tabs.all()) drawLists(guest, true);
      },
      release: access.release,
      input(client, event) {
        const holder = access.holder();
        const tab = tabs.active();
        if (holder === 'bot' || holder.client !== client || status !== 'live' || !tab) return;
        used();
        inputs.add(tab, client, event);
      },
    },
  };

  return {
    ...{ botId, screen, tabs, notes, words, access, wake, doze, isLive },
    status: () => status,
    usedAt: () => usedAt,
    isWatched: frames.isWatched,
    isDozing: () => dozing !== undefined,

    /** The owner may have signed in elsewhere, which the page shows only when it is loaded again. */
    async usedElsewhere(): Promise<void> {
      const guest = tabs.active()?.guest;
      if (!isLive() || access.isActing() || !guest || !isWebAddress(guest.state.url)) return;
      generation++;
      notes.add(
        mt(
          '主人在窗口里打开过这个屏幕的网页，网页已经重新载入',
          'Your owner opened this page in a window; the page has been reloaded',
        ),
      );
      changed();
      await guest.reload();
    },

    stored(): StoredScreen | undefined {
      const { tabs: listed, active, holder } = state();
      const kept = listed.filter(({ url }) => isWebAddress(url));
      if (kept.length === 0 && holder === 'bot') return undefined;
      return { tabs: kept, next: tabs.count(), ...(active && { active }), ...(holder !== 'bot' && { holder }) };
    },

    /** `forGood`: nobody will ask for this screen again. */
    async end(forGood: boolean): Promise<void> {
      // Set first, so that a start still under way throws at its next check and closes what it has
      // opened.
      isClosed = true;
      // When live, the tabs are noted before they are closed. In the other states saved still has
      // its list, which remember() would replace with whatever happens to be open.
      if (forGood) saved = [];
      else if (status === 'live') remember();
      status = 'asleep';
      access.close(forGood);
      const closed = tabs.closeAll();
      frames.endAll();
      await closed;
    },
  };
}
