import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { hasDisplay } from '../browser/index.ts';
import { onX11, returnWindow, withdrawWindow } from '../x11/index.ts';
import { hideOnSway, onSway } from './conceal-sway.ts';
import { hideOnWindows } from './conceal-windows.ts';
import { hideOnKwin, onKwin, raiseOnKwin } from './kwin.ts';
import type { Page } from './page.ts';

async function hideOnX11(title: string) {
  const window = await withdrawWindow(title);
  return window === undefined ? undefined : () => returnWindow(window);
}

/** Does something with the window of a page: it and the desktop share no other name for that than its title. */
async function byTitle<Done>(page: Page, job: (mark: string) => Promise<Done | undefined>): Promise<Done | undefined> {
  const mark = randomUUID();
  let title = '';
  try {
    for (let tries = 0; tries < 40; tries++) {
      // A page that is still loading takes its own title again.
      const before = await page.evaluate(
        `(() => { const { title } = document; document.title = '${mark}'; return title; })()`,
      );
      if (before !== mark) title = String(before);
      const done = await job(mark);
      if (done !== undefined) return done;
      await sleep(20);
    }
  } finally {
    await page.evaluate(`document.title = ${JSON.stringify(title)}`).catch(() => {});
  }
  return undefined;
}

function hiding() {
  if (process.platform === 'win32' && hasDisplay()) return hideOnWindows;
  if (onX11()) return hideOnX11;
  if (onSway()) return hideOnSway;
  return onKwin() ? hideOnKwin : undefined;
}

/** Whether windows can begin out of sight. Elsewhere they are only minimised, and stand in the task bar. */
export const canConceal = (): boolean => hiding() !== undefined;

/** Takes the page's window off the desktop while the page goes on; gives what brings it back, where that can be done. */
export async function concealWindow(page: Page): Promise<(() => Promise<void>) | null> {
  const hide = hiding();
  if (!hide) return null;
  try {
    return (await byTitle<(() => Promise<void>) | null>(page, hide)) ?? null;
  } catch (error) {
    console.error('The window is minimised, not hidden:', (error as Error).message);
    return null;
  }
}

/** Milliseconds in which a desktop gives a window the keyboard. */
export const FOCUSING = 150;

/** Plasma may turn down the browser's wish to bring a window to the front. */
export async function insistOnFront(page: Page): Promise<void> {
  if (!onKwin()) return;
  await sleep(FOCUSING);
  if (!(await page.evaluate('document.hasFocus()'))) await byTitle(page, raiseOnKwin);
}
