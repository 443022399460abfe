import { becomeReady, endWith, exitNow, finish, getFolder, isQuitting, quit, relaunch } from './application/index.ts';
import { debugPort, hasDisplay, isFull } from './browser/index.ts';
import { launchBrowser } from './launch/index.ts';
import { answersSettled } from './messages/index.ts';
import { hearDisplays } from './screen/index.ts';
import { openPages, startServer } from './server/index.ts';
import type { StartOptions } from './types.ts';
import {
  allWindows,
  answerOwnRequests,
  followHabits,
  giveKey,
  hearHelper,
  keepPageStorage,
  leaveAll,
  openStage,
  setBridge,
  stage,
} from './windows/index.ts';

/** Milliseconds; a browser that dies sooner may do so each time. */
const WORTH_ANOTHER_START = 60_000;

/** Starts server and browser; windows can be opened from then on. */
export async function startRuntime(options: StartOptions): Promise<void> {
  setBridge(options.bridge, 'server' in options.pages);
  answerOwnRequests();
  if (!hasDisplay()) {
    const port = debugPort();
    const look = port
      ? `chrome://inspect of any Chromium shows them on port ${port}`
      : 'start with KQ_DEBUG_PORT=9222 and open chrome://inspect in any Chromium to look at them';
    console.log(`The windows run off-screen, complete but unseen: ${look}.`);
  }
  if (process.platform === 'darwin' && hasDisplay()) followHabits((await import('./mac/index.ts')).macHabits);
  const launched = await launchBrowser().catch(giveUp);
  const { browser } = launched;
  await startServer(launched.door, openPages(options.pages), () => {
    stage.then(() => giveKey(browser)).catch((error) => console.error(error.message));
  });
  const opened = openStage({ ...launched, downloads: getFolder('downloads') }, (news) => {
    hearHelper(news);
    hearDisplays(news);
  }).catch(giveUp);
  await Promise.all([opened, options.meanwhile?.()]);
  endWith({
    async closeWindows() {
      await leaveAll();
      await answersSettled(2000);
    },
    closeBrowser: browser.close,
  });
  keepPageStorage();
  browser.ended.then(({ code, signal, said }) => {
    if (isQuitting()) return;
    // The user may quit the browser itself, such as from the menu bar of macOS.
    if (code === 0) return finish(0);
    console.error(`The browser that shows Lumivane's windows has ended (${signal ?? `code ${code}`}).\n${said}`);
    if (performance.now() > WORTH_ANOTHER_START) {
      console.error('Lumivane starts again.');
      relaunch();
    }
    finish(1);
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, endOrderly);
  // The terminal that started the application may be closed before it.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  for (const fault of ['uncaughtException', 'unhandledRejection'] as const) process.on(fault, outlive);
  becomeReady();
}

function giveUp({ message }: Error): never {
  const data = getFolder('userData');
  const full = `The disk that holds ${data} is full. Make some room there, then start Lumivane again.`;
  console.error(isFull(data) ? full : message);
  process.exit(1);
}

let firstSignal: number | undefined;

/** Asked once more, it ends at once; but the programs between a terminal and this one may pass one signal on twice. */
function endOrderly(): void {
  firstSignal ??= performance.now();
  if (isQuitting() && performance.now() - firstSignal > 1000) exitNow(1);
  else quit();
}

/** A fault in one corner must not take down the windows with what is being written in them. */
function outlive(fault: unknown): void {
  console.error(fault);
  if (allWindows().length === 0) finish(1);
}
