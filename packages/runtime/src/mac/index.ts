// What macOS tells the browser, since that has the windows, and what was meant for the application.
import { tellApp } from '../application/index.ts';
import { findBrowser, type Protocol } from '../browser/index.ts';
import { cursorPoint } from '../screen/index.ts';
import { run } from '../shell/index.ts';
import type { AppWindow, Bounds, Point } from '../types.ts';
import type { Habits } from '../windows/index.ts';

/** The browser has opened a page that nobody here asked for, and which has been closed again. */
export async function answerSystem(
  address: string,
  installed = findBrowser('darwin'),
  runs: (command: string, args: string[]) => Promise<unknown> = run,
): Promise<void> {
  // A click in the Dock opens an empty one.
  if (!/^(?:https?|file):/.test(address)) return tellApp('activate');
  const [, app] = /^(.+\.app)\//.exec(installed) ?? [];
  // Sent to the system again, a link for the browser that we run from could come back. A new process of that hands it over
  // to the user's own.
  const args = app ? ['-n', '-a', app, '--args', address] : [address];
  await runs('open', args).catch((error) => console.error(error.message));
}

/** The pointer may have gone on a little since it pressed the button. */
const NEAR = 200;

/** Whether a window that is asked to close is far from being closed by its own button, in its upper left corner. */
export const isFarFromButton = (pointer: Point, { x, y }: Bounds): boolean =>
  Math.hypot(pointer.x - x, pointer.y - y) > NEAR;

/**
 * Whether the user may want to quit: from the Dock, from the menu bar or by logging out. All of them ask the windows only, and
 * "Close" in the menu bar looks the same.
 */
async function meantQuit(window: AppWindow): Promise<boolean> {
  if (!window.isVisible() || window.isMinimised()) return true;
  const pointer = await cursorPoint();
  return pointer !== null && isFarFromButton(pointer, window.bounds());
}

async function hideBrowser(browser: Protocol, on: boolean): Promise<void> {
  try {
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
    const { id } = processInfo.find(({ type }: { type: string }) => type === 'browser');
    const program = `$.NSRunningApplication.runningApplicationWithProcessIdentifier(${Number(id)})`;
    const script = `ObjC.import('AppKit'); ${program}.${on ? 'hide' : 'unhide'};`;
    await run('osascript', ['-l', 'JavaScript', '-e', script], 3000);
  } catch (error) {
    console.error('The windows are minimised, not hidden:', (error as Error).message);
  }
}

export const macHabits: Habits = { answerSystem: (address) => answerSystem(address), meantQuit, hideBrowser };
