import { tellApp } from '../application/index.ts';
import type { ProtocolEvent } from '../browser/index.ts';
import { guardNavigation } from '../guard/index.ts';
import { openLine } from '../messages/index.ts';
import { origins } from '../server/index.ts';
import type { AppWindow, WindowEvents, WindowOptions } from '../types.ts';
import { bridgeSource } from './bridge.ts';
import { insistOnFront } from './conceal.ts';
import { pressEditKey } from './editing.ts';
import { createEmitter } from './emitter.ts';
import { followPage } from './follow.ts';
import { createFrame, type Frame } from './frame.ts';
import { habits } from './habits.ts';
import { letBeNarrow } from './narrow.ts';
import { openPage, type Page } from './page.ts';
import { copyStorage, storageChanged } from './page-storage.ts';
import { giveKey, stage } from './stage.ts';
import { followTheme, leaveTheme } from './theme.ts';
import { zoomWindow } from './zoom.ts';

/** What the list of windows needs beyond what the application sees. */
export interface OwnWindow extends AppWindow {
  readonly frame: Frame;
  readonly page: Promise<Page>;
  setFocused(on: boolean): void;
  /** Closes after the page's last words, without asking. */
  leave(): Promise<void>;
}

export interface Surroundings {
  /** The window has come to the front. */
  focused(window: OwnWindow): void;
  gone(window: OwnWindow): void;
  /** Called before the window shows, and after it was hidden. */
  hiding(on: boolean): Promise<void>;
}

export function createWindow(id: number, options: WindowOptions, around: Surroundings): OwnWindow {
  const { tell, on } = createEmitter<WindowEvents>();
  const arrived = Promise.withResolvers<Page>();
  const frame = createFrame(arrived.promise, options, tell);
  const address = `${origins.app}${options.address}`;
  let focused = false;
  let destroyed = false;
  let leaving: Promise<void> | undefined;
  let { title } = options;

  const gone = () => {
    if (destroyed) return;
    destroyed = true;
    focused = false;
    line.close();
    arrived.promise.then(leaveTheme, () => {});
    tell('closed');
    around.gone(window);
  };

  const loaded = async () => {
    if (title) window.setTitle(title);
    await arrived.promise.catch(() => {});
    letBeNarrow().catch(() => {});
    tell('loaded');
  };

  const crashed = () => {
    line.pageLost();
    tell('crashed');
  };

  /** The browser's network process has died just then, and the key with it. */
  const goAgain = async () => {
    await giveKey((await stage).browser);
    const page = await arrived.promise;
    await page.send('Page.navigate', { url: address });
  };

  const closeOrQuit = async () => {
    const { meantQuit } = habits();
    if (meantQuit && (await meantQuit(window))) tellApp('quitAsked', window);
    else window.close();
  };

  const open = async () => {
    // The first window is asked for while the browser starts.
    const [source, there] = await Promise.all([bridgeSource(line.token), stage]);
    if (destroyed) return;
    let guard: (event: ProtocolEvent) => void;
    let follow: (event: ProtocolEvent) => void;
    const page = await openPage(there, {
      address,
      bounds: options.bounds ?? {},
      hidden: options.hidden ?? false,
      background: options.background ?? false,
      focused: true,
      isOwn: true,
      prepare(page) {
        guard = guardNavigation(there.browser, page.id, origins.app);
        follow = followPage(page, {
          loaded,
          crashed,
          unreached: () => void goAgain().catch(() => {}),
          closeAsked: () => void closeOrQuit(),
          stored: (key) => storageChanged(page, key),
        });
        return [
          page.send('Inspector.enable'),
          page.send('DOMStorage.enable'),
          page.send('Page.addScriptToEvaluateOnNewDocument', { source }),
          followTheme(page),
        ];
      },
      hear(event, fromFrame) {
        guard(event);
        if (!fromFrame) follow(event);
      },
      gone,
    });
    arrived.resolve(page);
    await frame.look();
    if (frame.isVisible()) around.focused(window);
  };

  const destroy = async () => {
    if (destroyed) return;
    const { browser } = await stage;
    await arrived.promise.then((page) => browser.send('Target.closeTarget', { targetId: page.id })).catch(() => {});
  };

  const window: OwnWindow = {
    id,
    frame,
    page: arrived.promise,
    role: options.role ?? '',
    isDestroyed: () => destroyed,
    isVisible: () => !destroyed && frame.isVisible(),
    isFocused: () => focused,
    isMinimised: () => frame.is('minimized'),
    isMaximised: () => frame.is('maximized'),
    isFullScreen: () => frame.is('fullscreen'),
    bounds: frame.bounds,
    setBounds: frame.setBounds,
    setTitle(text) {
      title = text;
      arrived.promise.then((page) => page.evaluate(`document.title = ${JSON.stringify(text)}`)).catch(() => {});
    },
    async show({ focus = true } = {}) {
      await around.hiding(false);
      await frame.show();
      if (focus) await window.focus();
    },
    async hide() {
      await frame.hide();
      window.setFocused(false);
      await around.hiding(true);
    },
    async focus() {
      const { browser } = await stage;
      const page = await arrived.promise;
      await browser.send('Target.activateTarget', { targetId: page.id });
      around.focused(window);
      await insistOnFront(page).catch((error) => console.error('The window stays behind others:', error.message));
    },
    minimise: () => frame.setState('minimized'),
    restore: () => frame.setState('normal'),
    setMaximised: (on) => frame.setState(on ? 'maximized' : 'normal'),
    setFullScreen: (on) => frame.setState(on ? 'fullscreen' : 'normal'),
    async zoom(step) {
      const id = frame.browserId();
      if (id !== undefined) await zoomWindow(id, step);
    },
    edit: async (command) => pressEditKey(await arrived.promise, command),
    async reload() {
      const page = await arrived.promise;
      await line.leave();
      await giveKey((await stage).browser);
      await page.send('Page.reload');
    },
    close() {
      if (destroyed || leaving) return;
      const request = {
        held: false,
        hold() {
          request.held = true;
        },
      };
      tell('close', request);
      if (!request.held) window.leave();
    },
    leave() {
      leaving ??= line
        .leave()
        .then(() => arrived.promise)
        .then(copyStorage)
        .catch(() => {})
        .then(destroy);
      return leaving;
    },
    destroy() {
      destroy();
    },
    send: (channel, ...args) => line.send(channel, ...args),
    sendWithPort: (channel, args, onMessage) => line.sendWithPort(channel, args, onMessage),
    sendPortTo: (utility, channel, args, message) => line.sendPortTo(utility, channel, args, message),
    async capture(part, format = 'png') {
      const page = await arrived.promise;
      const clip = part && { ...part, scale: 1 };
      const { data } = await page.send('Page.captureScreenshot', { format, clip });
      return Uint8Array.from(Buffer.from(data, 'base64'));
    },
    on,
    setFocused(on) {
      if (focused === on || destroyed) return;
      focused = on;
      tell(on ? 'focus' : 'blur');
    },
  };
  const line = openLine(window);
  open().catch((error) => {
    console.error('A window could not be opened:', error);
    arrived.reject(error);
    gone();
  });
  return window;
}
