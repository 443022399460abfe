import { setTimeout as sleep } from 'node:timers/promises';
import { choosesBounds, windowSystem } from '../browser/index.ts';
import type { Bounds, WindowOptions } from '../types.ts';
import { canConceal, concealWindow, FOCUSING } from './conceal.ts';
import type { Tell } from './emitter.ts';
import { keepMinimum } from './minimum.ts';
import { letBeNarrow } from './narrow.ts';
import type { Page } from './page.ts';
import { fitDisplay, workAreas } from './placement.ts';
import { stage } from './stage.ts';
import { moveToOwnWindow, moveToPlainWindow } from './web-app.ts';

/** Tries, a tenth of a second each. */
const MINIMISING = 30;
/** Milliseconds. */
const [NEW, WATCHING] = [5000, 1000];
const PAINTED = `new Promise((done) => {
  requestAnimationFrame(() => requestAnimationFrame(() => done(true)));
  setTimeout(done, 3000, true);
})`;

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/** The system's window around a page: where it is and how it is shown. */
export interface Frame {
  /** The browser's number of the window, once it is there. */
  browserId(): number | undefined;
  is(state: State): boolean;
  isVisible(): boolean;
  bounds(): Bounds;
  setBounds(bounds: Partial<Bounds>): Promise<void>;
  setState(state: State): Promise<void>;
  show(): Promise<void>;
  hide(): Promise<void>;
  /** Reads place and state anew and tells what has changed. */
  look(): Promise<void>;
}

export function createFrame(arrived: Promise<Page>, options: WindowOptions, tell: Tell): Frame {
  let id: number | undefined;
  let state: State = 'normal';
  let visible = !options.hidden && !options.background;
  let bounds: Bounds = { x: 0, y: 0, width: 1280, height: 800, ...options.bounds };
  /** How and where a hidden window stands when it comes back. */
  let before: State = 'normal';
  let place: Partial<Bounds> = options.bounds ?? {};
  /** Only a plain window can begin out of sight. */
  let isPlain = Boolean(options.hidden) && canConceal();
  /** Puts a window back on the desktop that has been taken off it. */
  let bringBack: (() => Promise<void>) | null = null;
  /** Where nothing better hides a window it is minimised, and the user can bring it back as well. */
  let isMinimised = false;
  const made = performance.now();
  /** Shown before it has gone, a window would go out of sight afterwards, with nothing to bring it back. */
  let sinking = Promise.resolve();

  const order = async (change: Record<string, unknown>) => {
    const { browser } = await stage;
    if (id === undefined) await look();
    if (id === undefined) return;
    await browser.send('Browser.setWindowBounds', { windowId: id, bounds: change });
  };

  const find = async () => {
    const [{ browser }, page] = await Promise.all([stage, arrived]);
    return browser.send('Browser.getWindowForTarget', { targetId: page.id }).catch(() => null);
  };

  const look = async () => {
    if (options.background) return;
    const found = await find();
    if (!found) return;
    const first = id === undefined;
    id = found.windowId;
    const { left, top, width, height, windowState } = found.bounds;
    if (first && !visible) return sink();
    if (isMinimised && windowState !== 'minimized') await wonder();
    if (windowState !== 'minimized') bounds = { x: left, y: top, width, height };
    if (windowState === 'normal') followSize?.(bounds);
    if (!visible || windowState === state) return;
    const old = state;
    state = windowState;
    letBeNarrow().catch(() => {});
    if (state === 'minimized') tell('minimised');
    if (old === 'minimized') tell('restored');
    if ((state === 'maximized') !== (old === 'maximized')) tell('maximised', state === 'maximized');
    if ((state === 'fullscreen') !== (old === 'fullscreen')) tell('fullScreen', state === 'fullscreen');
  };

  const setState = async (next: State) => {
    if (!visible) before = next;
    if (!visible || state === next) return;
    // The browser changes only between normal and one other state.
    if (state !== 'normal' && next !== 'normal') await order({ windowState: 'normal' });
    await order({ windowState: next });
    // Window managers take their time.
    for (let tries = 0; state !== next && tries < 20; tries++) {
      await look();
      if (state !== next) await sleep(25);
    }
  };

  /** A window that goes before its first picture could never be brought back. */
  const painted = async () => {
    const page = await arrived;
    for (let tries = 0; tries < MINIMISING; tries++) {
      // A page that just loads another address has no answer.
      if (await page.evaluate(PAINTED).catch(() => false)) return;
      await sleep(100);
    }
  };

  /** On Wayland the order is lost on a window that doesn't stand yet, and what the desktop says of it first undoes it. */
  const minimise = async () => {
    let calm = 0;
    if (windowSystem() === 'wayland') await painted();
    for (let tries = 0; tries < MINIMISING && calm < 2; tries++) {
      if (calm === 0) await order({ windowState: 'minimized' });
      await sleep(100);
      calm = (await find())?.bounds.windowState === 'minimized' ? calm + 1 : 0;
    }
    isMinimised = calm > 0;
    // When the user brings the window back, the browser may say nothing of it.
    const watch = setInterval(() => (isMinimised ? void look() : clearInterval(watch)), WATCHING).unref();
  };

  const hasFocus = async () => {
    await sleep(FOCUSING);
    return (await arrived).evaluate('document.hasFocus()').catch(() => false);
  };

  /** The user has brought the window back, unless that is late news of a new one, which has no keyboard. */
  const wonder = async () => {
    isMinimised = false;
    if (performance.now() - made > NEW || (await hasFocus())) rise();
    else if (!visible) await sink();
  };

  const sink = () => {
    sinking = takeAway();
    return sinking;
  };

  const takeAway = async () => {
    // There it takes PowerShell a second to hide the window.
    if (process.platform === 'win32') await order({ windowState: 'minimized' });
    bringBack = await concealWindow(await arrived);
    if (bringBack) return;
    await minimise();
  };

  /** There no window can bring itself back, but its page can go on in a new one. */
  const leaveWindow = async (from: number) => {
    try {
      await moveToPlainWindow(from, (await stage).helper);
      isPlain = true;
      id = (await find())?.windowId ?? id;
    } catch (error) {
      console.error('The window may stay minimised:', (error as Error).message);
    }
  };

  const rise = () => {
    if (visible) return;
    visible = true;
    isMinimised = false;
    state = 'normal';
    tell('show');
  };

  const setBounds = async (wanted: Partial<Bounds>) => {
    if (!choosesBounds()) return look();
    const { helper } = await stage;
    const { x, y, width, height } = fitDisplay({ ...bounds, ...wanted }, await workAreas(helper));
    await order({ left: x, top: y, width, height });
    await look();
  };

  const followSize = options.minimum && keepMinimum(options.minimum, setBounds);

  return {
    browserId: () => id,
    is: (asked) => visible && state === asked,
    isVisible: () => visible,
    bounds: () => bounds,
    setBounds,
    setState,
    async show() {
      if (options.background || visible) return;
      if (id === undefined) await look();
      await sinking.catch(() => {});
      if (visible) return;
      if (isMinimised && id !== undefined && windowSystem() === 'wayland') await leaveWindow(id);
      isMinimised = false;
      if (isPlain && (await moveToOwnWindow(await arrived, (await stage).helper))) {
        isPlain = false;
        await look();
      } else {
        // The next step may still bring it back.
        await bringBack?.().catch((error) => console.error('The window could not be shown:', error.message));
        await order({ windowState: 'normal' });
      }
      bringBack = null;
      if (Object.keys(place).length > 0) await setBounds(place);
      rise();
      if (before !== 'normal') await setState(before);
    },
    async hide() {
      // Only a window that is seen is closed.
      if (isMinimised) rise();
      if (!visible) return;
      const last = state;
      if (last === 'maximized' || last === 'fullscreen') await setState('normal');
      [before, place] = [last === 'minimized' ? 'normal' : last, bounds];
      visible = false;
      await sink();
      tell('hide');
    },
    look,
  };
}
