import { setTimeout as sleep } from 'node:timers/promises';
import { mt } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { bringBack } from '../background/index.ts';
import { realWindows } from '../window-list/index.ts';

const TRIES = 120;
const PAUSE = 250;

/** The windows whose page has had a library open. */
export const readyWindows = new WeakSet<AppWindow>();

/** The window that shall run work from outside. A hidden one serves without being shown; without any, one is opened. */
export async function execWindow(preferred?: AppWindow): Promise<AppWindow> {
  if (realWindows().length === 0) await bringBack();
  for (let tries = 0; tries < TRIES; tries++) {
    const ready = realWindows().filter((window) => readyWindows.has(window));
    const chosen =
      ready.find((window) => window === preferred) ??
      ready.find((window) => window.isFocused()) ??
      ready.find((window) => window.isVisible()) ??
      ready[0];
    if (chosen) return chosen;
    await sleep(PAUSE);
  }
  throw new Error(mt('Lumivane 的窗口没有准备好，稍后再试', 'The Lumivane window is not ready; try again shortly'));
}
