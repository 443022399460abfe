import {
  becomeReady,
  endWith,
  exitNow,
  finish,
  getFolder,
  hearSessionEnd,
  isQuitting,
  onApp,
  quit,
  relaunch,
} from './application/index.ts';
import {
  debugPort,
  type Fields,
  hasDisplay,
  type Instance,
  isFull,
  OLDEST,
  StartFault,
  TESTED,
} from './browser/index.ts';
import { abandonLaunch, answering, type Launched, launchBrowser, launchNext } from './launch/index.ts';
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
  orderAhead,
  setBridge,
  stage,
} from './windows/index.ts';

/** Milliseconds; a browser that dies sooner may do so each time. */
const WORTH_ANOTHER_START = 60_000;
/** Milliseconds: the first windows come first. */
const SESSION_LATER = 2000;
const isStarting = () => performance.now() < WORTH_ANOTHER_START;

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
  tellUser = options.tellFault ?? tellUser;
  const launched = await launchBrowser().catch(giveUp);
  await startServer(launched.door, openPages(options.pages), () => {
    stage.then(({ browser }) => giveKey(browser)).catch((error) => console.error(error.message));
  });
  const [browser] = await Promise.all([openFirstFit(launched).catch(giveUp), options.meanwhile?.()]);
  endWith({
    async closeWindows() {
      await leaveAll();
      await answersSettled(2000);
    },
    closeBrowser: () => browser.close(),
  });
  keepPageStorage();
  browser.ended.then(({ code, signal, said }) => {
    if (isQuitting()) return;
    // The user may quit the browser itself, such as from the menu bar of macOS.
    if (code === 0) return finish(0);
    const why = `${signal ?? `code ${code}`}\n${said}`.trimEnd();
    const end = `The browser that shows Lumivane's windows has ended: ${why}`;
    if (isStarting()) return finishTelling(new StartFault('browser ended', end, why));
    console.error(`${end}\nLumivane starts again.`);
    relaunch();
    finish(1);
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, endOrderly);
  // The terminal that started the application may be closed before it.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  for (const fault of ['uncaughtException', 'unhandledRejection'] as const) process.on(fault, outlive);
  becomeReady();
  if (process.platform === 'linux' && hasDisplay())
    setTimeout(() => void hearSessionEnd(quit).catch(() => {}), SESSION_LATER).unref();
}

function checkVersion({ userAgent, product }: Fields): void {
  const version = Number(/Chrome\/(\d+)/.exec(userAgent)?.[1]);
  if (version < OLDEST) {
    const found = String(product).replace('/', ' ').replace('Headless', '');
    throw new StartFault(
      'old browser',
      `Lumivane needs version ${OLDEST} or newer of the browser that shows its windows. Yours is ${found}: please update it.`,
      found,
    );
  }
  if (!TESTED.includes(version))
    console.log(`Chromium ${version} shows the windows. All tests have passed with ${TESTED.join(', ')}.`);
}

/** Opens the stage on the first browser that is new enough and can be started. */
async function openFirstFit(launched: Launched): Promise<Instance> {
  const hear = (news: Parameters<typeof hearHelper>[0]) => {
    hearHelper(news);
    hearDisplays(news);
  };
  const downloads = getFolder('downloads');
  let first: unknown;
  for (let tried = launched; ; ) {
    try {
      const answered = answering(tried);
      orderAhead(tried);
      const answer = await answered;
      tried = answer.tried;
      // One that has ended says why to whoever opens the stage.
      if (answer.version) checkVersion(answer.version);
      await openStage({ ...tried, downloads }, hear);
      return tried.browser;
    } catch (error) {
      first ??= error;
      await tried.browser.kill();
      const next = isFull(getFolder('userData')) ? undefined : launchNext(tried);
      if (!next) throw first;
      console.error(`${(error as Error).message}\nTrying the next browser…`);
      tried = next;
    }
  }
}

let tellUser = async ({ message }: Error): Promise<unknown> => console.error(message);

async function giveUp(fault: Error): Promise<never> {
  const data = getFolder('userData');
  const full = `The disk that holds ${data} is full. Make some room there, then start Lumivane again.`;
  // Whoever has read it may start the application again, while the message still stands.
  await abandonLaunch();
  await tellUser(isFull(data) ? new StartFault('full disk', full, data) : fault);
  process.exit(1);
}

/** Everything is saved while the user reads why. */
function finishTelling(fault: Error): void {
  onApp('willQuit', (waitFor) => waitFor(tellUser(fault)));
  finish(1);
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
  if (allWindows().length > 0) return;
  if (isStarting()) finishTelling(fault as Error);
  else finish(1);
}
