import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { hasDisplay } from '../browser/index.ts';
import { onX11, returnWindow, withdrawWindow } from '../x11/index.ts';
import { hideOnSway, onSway } from './conceal-sway.ts';
import { hideOnWindows } from './conceal-windows.ts';
import type { Page } from './page.ts';

async function hideOnX11(title: string) {
  const window = await withdrawWindow(title);
  return window === undefined ? undefined : () => returnWindow(window);
}

/** Takes the page's window off the desktop while the page goes on; gives what brings it back, where that can be done. */
export async function concealWindow(page: Page): Promise<(() => Promise<void>) | null> {
  const isWindows = process.platform === 'win32' && hasDisplay();
  if (!isWindows && !onX11() && !onSway()) return null;
  // The page and the desktop share no other name for the window than its title.
  const mark = randomUUID();
  let title = '';
  try {
    for (let tries = 0; tries < 40; tries++) {
      // A page that is still loading takes its own title again.
      const before = await page.evaluate(
        `(() => { const { title } = document; document.title = '${mark}'; return title; })()`,
      );
      if (before !== mark) title = String(before);
      if (isWindows) return await hideOnWindows(mark);
      const bringBack = await (onSway() ? hideOnSway : hideOnX11)(mark);
      if (bringBack) return bringBack;
      await sleep(20);
    }
  } catch (error) {
    console.error('The window is minimised, not hidden:', (error as Error).message);
  } finally {
    await page.evaluate(`document.title = ${JSON.stringify(title)}`).catch(() => {});
  }
  return null;
}
