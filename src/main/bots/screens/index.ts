/*
 * Keeps at most one screen for each bot, wakes them, puts idle ones to sleep and saves what has to
 * outlast a restart. The map of screens is filled from `screens.json` on the first call, so each
 * method handed out runs `load` before it does anything else. Pages come from one browser session
 * started on demand, whose popups, links and downloads are traced back to a screen or a person's
 * window by their guest. Screens report through `changed`, which gathers changes into one save and
 * one message to the listeners.
 */
import { randomInt } from 'node:crypto';
import { join } from 'node:path';
import type { ScreenProvider } from '@lumivane/ai/bots/ports';
import type { BotId, ScreenState } from '@lumivane/core/bots';
import { parseJson } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import { getFolder, onApp } from '@lumivane/runtime';
import type { Guest, GuestDownload, GuestSession } from '@lumivane/runtime/guests';
import { makeFolder, saveFile, saveFileNow, setAside } from '../../save/index.ts';
import { closedScreen } from './access.ts';
import { createQuota, type Quota, receive } from './downloads.ts';
import { isLocalAddress, isWebAddress } from './page-text.ts';
import { createScreen, type OwnScreen, type Surroundings } from './screen.ts';
import { parseScreens, readScreens, type StoredScreen, writeScreens } from './stored.ts';
import { createScreenWindows } from './windows.ts';

export const MOST_AWAKE = 3;
const IDLE = 10 * 60_000;
const IDLE_LEASED = 60 * 60_000;
/**
 * Idle screens are looked for at this pace, so one may stay awake about half a minute beyond its
 * patience.
 */
const IDLE_CHECK = 30_000;
const SAVE_DELAY = 1000;
const TELL_DELAY = 30;

const log = (tag: string, ...values: unknown[]) => console.warn('[bot-screen]', tag, ...values);
const inBots = (...path: string[]) => join(getFolder('userData'), 'bots', ...path);

export interface ScreenPorts {
  /** The bot's own work folder; fails for a bot without one. */
  ownFolder(bot: BotId): string;
}

export function createBotScreens({ ownFolder }: ScreenPorts): Required<ScreenProvider> {
  const screens = new Map<BotId, OwnScreen>();
  const listeners = new Set<(state: ScreenState) => void>();
  const dueStates = new Map<BotId, NodeJS.Timeout>();
  const firstGeneration = randomInt(2 ** 47);
  let onDemand: Promise<() => Promise<GuestSession>> | undefined;
  let isQuitting = false;
  let isLoaded = false;
  // The file's text as last read or saved. Saving is skipped while the contents still equal it.
  let written = '';
  let dueSave: NodeJS.Timeout | undefined;
  let idleCheck: NodeJS.Timeout | undefined;

  const windows = createScreenWindows();
  // Kept apart from `screens`, so closing a screen and opening it again does not give the bot a
  // fresh quota.
  const quotas = new Map<BotId, Quota>();

  // Finds a screen only while it is live. A guest in a person's window has no owner here, and
  // callers then turn to `windows`.
  const ownerOf = (guest?: Guest) =>
    guest && screens.values().find((screen) => screen.isLive() && screen.tabs.of(guest));

  function takeDownload(download: GuestDownload): void {
    const owner = ownerOf(download.guest);
    const bot = owner?.botId ?? windows.botOf(download.guest);
    if (!bot) return;
    const quota = quotas.get(bot) ?? createQuota();
    quotas.set(bot, quota);
    void receive(download, {
      ownFolder: () => ownFolder(bot),
      ...(owner && { quota }),
      // The screen is looked up when the note arrives, since it may have been closed during the
      // download. The note is then dropped.
      note: (text) => screens.get(bot)?.notes.add(text),
      log: (text) => log('download', bot, text),
    });
  }

  async function browser(): Promise<GuestSession> {
    // The promise is stored at once, so calls that come together share one import and one set of
    // handlers.
    onDemand ??= import('./session.ts').then(({ botsBrowser }) =>
      botsBrowser({
        popup(guest, popup) {
          const owner = ownerOf(popup.opener);
          // A popup joins the tabs of the screen that it came from, along with the tab that opened
          // it. Any other goes to the windows.
          if (owner) owner.tabs.adoptPopup(guest, owner.tabs.of(popup.opener));
          else windows.popup(guest, popup);
        },
        link(url, { opener }) {
          // In a person's window the link loads in the same page, while on a screen it goes to the
          // screen's tabs.
          if (windows.botOf(opener)) void opener?.load(url);
          else
            ownerOf(opener)
              ?.tabs.openLink(url)
              .catch((error) => log('link', String(error)));
        },
        download: takeDownload,
      }),
    );
    return (await onDemand)();
  }

  function tell(state: ScreenState): void {
    for (const listener of listeners)
      try {
        // Each listener has its own `try`, so one that throws does not keep the state from the
        // others.
        listener(state);
      } catch (error) {
        log('state', String(error));
      }
  }

  function contents(): string {
    const stored = [...screens].map(([bot, screen]) => [bot, screen.stored()] as const);
    // Screens with nothing to store are left out of the file.
    return writeScreens(stored.filter((entry): entry is [BotId, StoredScreen] => entry[1] !== undefined));
  }

  async function save(): Promise<void> {
    const text = contents();
    if (text === written) return;
    try {
      await makeFolder(inBots());
      await saveFile(inBots('screens.json'), text);
      // Set only after the file is saved. If saving fails, the texts still differ and the next
      // change tries again.
      written = text;
    } catch (error) {
      log('save', String(error));
    }
  }

  // Later changes join a waiting timer instead of pushing it back: changes at 0, 400 and 900 ms
  // lead to one save at about 1000 ms, and a steady stream can't put it off for good. `now` skips
  // both delays.
  function changed(bot: BotId, now = false): void {
    if (isQuitting) return;
    const saveNow = () => {
      clearTimeout(dueSave);
      dueSave = undefined;
      void save();
    };
    if (now) saveNow();
    else dueSave ??= setTimeout(saveNow, SAVE_DELAY).unref();
    // The state is read when the timer fires, so several changes within the delay reach the
    // listeners as one message with the latest state. A screen closed by then sends nothing.
    const push = () => {
      dueStates.delete(bot);
      const screen = screens.get(bot);
      if (screen) tell(screen.screen.state());
    };
    if (now) push();
    else if (!dueStates.has(bot)) dueStates.set(bot, setTimeout(push, TELL_DELAY).unref());
  }

  // Screens that are still starting count too, or several could start at once and go over the
  // limit.
  const awake = () => screens.values().filter((screen) => ['live', 'starting'].includes(screen.status()));

  async function makeRoom(begin: () => void): Promise<void> {
    const others = [...awake()];
    if (others.length < MOST_AWAKE) return begin();
    // Of the free screens the one unused for longest goes: with last uses at 100, 250 and 180 it
    // is the one at 100. A leased screen is not taken here, though `sleepIdle` may put it to sleep
    // after its longer wait. Being watched protects a screen there, but not here.
    const idle = others
      .filter((screen) => screen.isLive() && !screen.isDozing() && !screen.access.isBusy() && !screen.access.leasedBy())
      .sort((one, other) => one.usedAt() - other.usedAt())[0];
    if (!idle)
      throw new Error(
        mt(
          `同时开着的屏幕已经有 ${MOST_AWAKE} 块、都在用：过一会儿再试`,
          `${MOST_AWAKE} screens are already open and all in use: try again later`,
        ),
      );
    // The place is free only once the other has dozed. If that fails, `begin` does not run and the
    // caller gets the error.
    await idle.doze();
    begin();
  }

  function sleepIdle(): void {
    for (const screen of awake()) {
      const isFree = screen.isLive() && !screen.isDozing() && !screen.access.isBusy() && !screen.isWatched();
      const patience = screen.access.leasedBy() ? IDLE_LEASED : IDLE;
      if (isFree && Date.now() - screen.usedAt() >= patience)
        screen.doze().catch((error) => log('doze', String(error)));
    }
  }

  const around: Surroundings = {
    async openPage() {
      // Started with the first page, as before that no screen has anything to put to sleep.
      idleCheck ??= setInterval(sleepIdle, IDLE_CHECK).unref();
      return (await browser()).open();
    },
    ...{ makeRoom, changed, firstGeneration, log },
    isQuitting: () => isQuitting,
  };

  /** Screens that a person held, or that had pages, when the application stopped. */
  function load(): void {
    if (isLoaded) return;
    // Set before reading, so a file that can't be read is tried and set aside only once.
    isLoaded = true;
    const file = inBots('screens.json');
    try {
      written = readScreens(file);
      if (!parseJson(written)) throw new Error('damaged');
    } catch (error) {
      log('read', String(error));
      setAside(file);
    }
    // Stored screens are created but not woken. That waits for `open`, so starting the application
    // does not load their pages.
    for (const [bot, stored] of parseScreens(written)) screens.set(bot, createScreen(bot, around, stored));
  }

  function screenOf(bot: BotId): OwnScreen {
    const known = screens.get(bot) ?? createScreen(bot, around);
    screens.set(bot, known);
    return known;
  }

  onApp('willQuit', (waitFor) => {
    // If nothing was loaded, the map is empty, and saving it would wipe the stored screens.
    if (!isLoaded) return;
    clearInterval(idleCheck);
    clearTimeout(dueSave);
    // Taken before the screens end, as ending could empty what they store. After `isQuitting` is
    // set, `changed` does nothing, so no later save replaces this text. Saving is done on the
    // spot, and only the ending of the screens is waited for.
    const text = contents();
    isQuitting = true;
    try {
      if (text !== written) saveFileNow(inBots('screens.json'), text);
    } catch (error) {
      log('save', String(error));
    }
    waitFor(Promise.all(Array.from(screens.values(), (screen) => screen.end(false))));
  });

  return {
    async open(bot) {
      load();
      if (isQuitting) throw closedScreen();
      const screen = screenOf(bot);
      await screen.wake();
      return screen.screen;
    },
    get(bot) {
      load();
      return screens.get(bot)?.screen ?? null;
    },
    states() {
      load();
      return Array.from(screens.values(), ({ screen }) => screen.state());
    },
    onState(listener) {
      load();
      listeners.add(listener);
      // Put off until the caller has its unsubscribe function. A new listener hears only of
      // screens that the bot does not hold, and of none if it has left by then.
      queueMicrotask(() => {
        if (!listeners.has(listener)) return;
        for (const { screen } of screens.values()) if (screen.control.holder() !== 'bot') listener(screen.state());
      });
      return () => void listeners.delete(listener);
    },
    async close(bot) {
      load();
      const screen = screens.get(bot);
      if (!screen) return;
      // Removed first, so the save that `changed` plans no longer contains it. The delayed message
      // finds no screen either, which is why the listeners are told directly below, with no tabs
      // and without waiting for the pages to close.
      screens.delete(bot);
      windows.closeOf(bot);
      const ended = screen.end(true);
      changed(bot);
      tell({ ...screen.screen.state(), tabs: [] });
      await ended;
    },
    async openWindow(bot, url) {
      load();
      if (isQuitting) throw closedScreen();
      const shown = screens.get(bot)?.tabs.active()?.guest.state.url ?? '';
      // A given address wins, then the active tab's if it is a web address. Otherwise it stays
      // empty and the window opens without one. Only a non-empty address is checked, and a refused
      // one throws before the browser is started.
      const address = url ?? (isWebAddress(shown) ? shown : '');
      if (address && (!isWebAddress(address) || isLocalAddress(address))) throw new Error('blocked url');
      await windows.open(await browser(), bot, address);
      await screens.get(bot)?.usedElsewhere();
    },
  };
}
