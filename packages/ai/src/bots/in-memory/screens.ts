/*
 * Keeps one scripted screen for each bot, which a caller drives by hand. Opening creates the
 * screen or finds it again and wakes it; leases, control and sleep then change its state, and
 * listeners hear of it through one shared function. Frames flow from `paint` to whoever is waiting
 * in `frames`, and `sleep` ends that wait.
 */
import type { BotId, ScreenState } from '@lumivane/core/bots';
import type { BrowserDriver, ScreenProvider, ScreenShot } from '../ports/index.ts';

/** Screens without pixels. `drive` is what their browser does; everything else it answers with an empty page. */
export function createMemoryScreens(drive: Partial<BrowserDriver> = {}) {
  const screens = new Map<BotId, ReturnType<typeof makeScreen>>();
  const listeners = new Set<(state: ScreenState) => void>();
  const page = { tab: 't1', url: 'https://shop.test/', title: 'Shop', text: 'Shop' };

  function makeScreen(botId: BotId) {
    const state: ScreenState = {
      botId,
      status: 'asleep',
      holder: 'bot',
      size: { w: 1280, h: 800 },
      tabs: [{ id: page.tab, url: page.url, title: page.title }],
      active: page.tab,
    };
    let gen = 1;
    const painting: ((shot?: Required<ScreenShot>) => void)[] = [];
    const free: (() => void)[] = [];
    const inputs: unknown[] = [];
    // State is changed through here, so that listeners hear of it. They get a copy, which later
    // patches leave as it was.
    const change = (patch: Partial<ScreenState>) => {
      Object.assign(state, patch);
      for (const listener of listeners) listener(structuredClone(state));
    };
    const answer = async () => page;
    return {
      id: `screen:${botId}`,
      botId,
      inputs,
      state: () => structuredClone(state),
      gen: () => gen,
      async lease(run: string) {
        // A release wakes all who wait, so each has to look again: the first takes the screen and
        // the others queue anew. The run that holds the screen already passes straight through.
        while (state.busy && state.busy !== run) await new Promise<void>((done) => free.push(done));
        change({ busy: run });
        return () => {
          change({ busy: undefined });
          // The queue is emptied before its entries are called, so a waiter that must wait again
          // lands in a fresh list.
          for (const next of free.splice(0)) next();
        };
      },
      browser: {
        tabs: async () => state.tabs,
        open: answer,
        read: answer,
        screenshot: async () => ({ jpeg: new Uint8Array([1]), w: 1, h: 1 }),
        describe: async () => null,
        page: answer,
        focused: async () => null,
        click: answer,
        type: answer,
        press: answer,
        scroll: answer,
        back: answer,
        ...drive,
      },
      async *frames() {
        for (;;) {
          // Each pass leaves one resolver in `painting`. A shot that is painted while nobody waits
          // is not kept for later.
          const shot = await new Promise<Required<ScreenShot> | undefined>((done) => painting.push(done));
          if (!shot) return;
          yield shot;
        }
      },
      last: () => null,
      control: {
        holder: () => state.holder,
        async take(by: { device: string; client: string; name?: string }) {
          change({ status: 'live', holder: by });
        },
        input: (client: string, event: unknown) => void inputs.push([client, event]),
        async release() {
          gen++;
          change({ holder: 'bot' });
        },
      },
      wake() {
        if (state.status === 'live') return;
        // A new screen starts at 1 and its first wake makes that 2. Waking a live screen changes
        // nothing and tells nobody.
        gen++;
        change({ status: 'live' });
      },
      sleep() {
        // Resolving without a shot is what makes `frames` return.
        for (const done of painting.splice(0)) done();
        change({ status: 'asleep' });
      },
      paint(at: number) {
        // `at` serves as the time and as the picture's one byte, where it wraps at 256: 300 is
        // stored as 44.
        for (const done of painting.splice(0)) done({ jpeg: new Uint8Array([at]), w: 1280, h: 800, at });
      },
    };
  }

  const get = (botId: BotId) => screens.get(botId);
  const provider: ScreenProvider = {
    async open(botId) {
      const screen = get(botId) ?? makeScreen(botId);
      // The screen is registered before it wakes, so that a listener told of the change can
      // already find it.
      screens.set(botId, screen);
      screen.wake();
      return screen;
    },
    get: (botId) => get(botId) ?? null,
    states: () => [...screens.values()].map((screen) => screen.state()),
    onState(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    async close(botId) {
      screens.delete(botId);
    },
  };
  return { provider, get };
}
