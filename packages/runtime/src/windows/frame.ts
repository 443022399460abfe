import { setTimeout as sleep } from 'node:timers/promises';
import type { Bounds, WindowOptions } from '../types.ts';
import type { Tell } from './emitter.ts';
import type { Page } from './page.ts';
import { stage } from './stage.ts';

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
  /** A window that was never shown gets its place when it is. */
  let wanted = options.hidden ? options.bounds : undefined;
  let before: State = 'normal';

  const order = async (change: Record<string, unknown>) => {
    const { browser } = await stage;
    await arrived;
    await look();
    if (id === undefined) return;
    await browser.send('Browser.setWindowBounds', { windowId: id, bounds: change });
  };

  const look = async () => {
    if (options.background) return;
    const { browser } = await stage;
    const page = await arrived;
    const found = await browser.send('Browser.getWindowForTarget', { targetId: page.id }).catch(() => null);
    if (!found) return;
    const first = id === undefined;
    id = found.windowId;
    if (first && !visible && found.bounds.windowState !== 'minimized') return order({ windowState: 'minimized' });
    const { left, top, width, height, windowState } = found.bounds;
    if (windowState !== 'minimized') bounds = { x: left, y: top, width, height };
    if (!visible || windowState === state) return;
    const old = state;
    state = windowState;
    if (state === 'minimized') tell('minimised');
    if (old === 'minimized') tell('restored');
    if ((state === 'maximized') !== (old === 'maximized')) tell('maximised', state === 'maximized');
    if ((state === 'fullscreen') !== (old === 'fullscreen')) tell('fullScreen', state === 'fullscreen');
  };

  const setState = async (next: State) => {
    if (state === next) return;
    // The browser changes only between normal and one other state.
    if (state !== 'normal' && next !== 'normal') await order({ windowState: 'normal' });
    await order({ windowState: next });
    // Window managers take their time.
    for (let tries = 0; state !== next && tries < 20; tries++) {
      await look();
      if (state !== next) await sleep(25);
    }
  };

  const setBounds = ({ x, y, width, height }: Partial<Bounds>) => order({ left: x, top: y, width, height }).then(look);

  return {
    browserId: () => id,
    is: (asked) => visible && state === asked,
    isVisible: () => visible,
    bounds: () => bounds,
    setBounds,
    setState,
    async show() {
      if (options.background || visible) return;
      await order({ windowState: 'normal' });
      if (wanted) await setBounds(wanted);
      wanted = undefined;
      visible = true;
      state = 'normal';
      if (before !== 'normal') await setState(before);
      tell('show');
    },
    async hide() {
      if (!visible) return;
      visible = false;
      before = state === 'minimized' ? 'normal' : state;
      if (state === 'maximized' || state === 'fullscreen') await order({ windowState: 'normal' });
      await order({ windowState: 'minimized' });
      tell('hide');
    },
    look,
  };
}
