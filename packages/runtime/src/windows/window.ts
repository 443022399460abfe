import { debugPort, type ProtocolEvent } from '../browser/index.ts';
import { guardNavigation } from '../guard/index.ts';
import { openLine } from '../messages/index.ts';
import { origins } from '../server/index.ts';
import type { AppWindow, WindowOptions } from '../types.ts';
import { bridgeSource } from './bridge.ts';
import { windowEvents } from './emitter.ts';
import { createFrame, type Frame } from './frame.ts';
import { openPage, type Page } from './page.ts';
import { stage } from './stage.ts';
import { askSystemTheme, followTheme, leaveTheme } from './theme.ts';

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
}

export function createWindow(id: number, options: WindowOptions, around: Surroundings): OwnWindow {
  const { tell, on } = windowEvents();
  const arrived = Promise.withResolvers<Page>();
  const frame = createFrame(arrived.promise, options, tell);
  const address = `${origins.app}${options.address}`;
  let focused = false;
  let destroyed = false;
  let leaving: Promise<void> | undefined;
  let navigating = false;
  let here = '';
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

  const open = async () => {
    const there = await stage;
    const source = await bridgeSource(line.token);
    if (destroyed) return;
    let guard: (event: ProtocolEvent) => void;
    const page = await openPage(there, {
      address,
      bounds: options.bounds ?? {},
      hidden: options.hidden ?? false,
      background: options.background ?? false,
      focused: true,
      prepare(page) {
        guard = guardNavigation(there.browser, page.id, origins.app);
        return [
          page.send('Inspector.enable'),
          page.send('Page.addScriptToEvaluateOnNewDocument', { source }),
          followTheme(page),
        ];
      },
      hear(event, fromFrame) {
        guard(event);
        if (!fromFrame) hear(event);
      },
      gone,
    });
    arrived.resolve(page);
    await frame.look();
    if (frame.isVisible()) around.focused(window);
  };

  const hear = async ({ method, params }: ProtocolEvent) => {
    const page = await arrived.promise;
    const own = params.frameId === page.id;
    switch (method) {
      case 'Page.frameStartedNavigating':
      case 'Page.frameRequestedNavigation':
        if (own) navigating = true;
        break;
      case 'Page.frameStoppedLoading':
        if (own) navigating = false;
        break;
      case 'Page.frameNavigated':
        if (params.frame.id !== page.id) break;
        here = params.frame.url;
        // Only a page that the user has touched may hold its closing; this counts as a touch.
        page.evaluate('0', { userGesture: true }).catch(() => {});
        break;
      case 'Page.loadEventFired':
        if (!here.startsWith(origins.app)) break;
        if (title) window.setTitle(title);
        await askSystemTheme(page);
        tell('loaded');
        break;
      case 'Page.javascriptDialogOpening':
        answerDialog(page, params.type);
        break;
      case 'Inspector.targetCrashed':
        tell('crashed');
        break;
    }
  };

  const answerDialog = (page: Page, type: string) => {
    const answer = (accept: boolean) => page.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    if (type === 'beforeunload') {
      answer(navigating || leaving !== undefined);
      if (!navigating) window.close();
    } else {
      // Nobody sees a page's own dialog off-screen, and the page would stand still.
      stage.then(({ offScreen }) => {
        if (offScreen && !debugPort()) answer(true);
      });
    }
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
      await frame.show();
      if (focus) await window.focus();
    },
    async hide() {
      await frame.hide();
      window.setFocused(false);
    },
    async focus() {
      const { browser } = await stage;
      const page = await arrived.promise;
      await browser.send('Target.activateTarget', { targetId: page.id });
      around.focused(window);
    },
    minimise: () => frame.setState('minimized'),
    restore: () => frame.setState('normal'),
    setMaximised: (on) => frame.setState(on ? 'maximized' : 'normal'),
    setFullScreen: (on) => frame.setState(on ? 'fullscreen' : 'normal'),
    async reload() {
      const page = await arrived.promise;
      await line.leave();
      await page.send('Page.reload');
    },
    close() {
      if (destroyed || leaving) return;
      let held = false;
      const request = {
        hold() {
          held = true;
        },
      };
      tell('close', request);
      if (!held) window.leave();
    },
    leave() {
      leaving ??= line.leave().then(destroy);
      return leaving;
    },
    destroy() {
      destroy();
    },
    send: (channel, ...args) => line.send(channel, ...args),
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
