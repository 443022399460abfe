import { setTimeout as sleep } from 'node:timers/promises';
import { finish, relaunch, tellApp } from '../application/index.ts';
import type { Fields, Helper, Instance, ProtocolEvent } from '../browser/index.ts';
import { debugPort, hasDisplay, loadHelper } from '../browser/index.ts';
import { installAddress, key, origins } from '../server/index.ts';
import { keepDownloads } from './downloads.ts';
import { habits } from './habits.ts';
import { forgetOwnWindows, hasOwnWindows, prepareOwnWindows } from './web-app.ts';

/** The running browser with the application's windows. */
export interface Stage {
  readonly browser: Instance;
  /** May still load; its orders wait for that. */
  readonly helper: Pick<Helper, 'evaluate'>;
  readonly offScreen: boolean;
}

export interface Target {
  id: string;
  session: string;
}

/** Milliseconds after which the helper loads though nobody has asked for it. */
const HELPER_LATER = 1000;

type Listener = (event: ProtocolEvent) => void;

const begun = Promise.withResolvers<Stage>();
const expected = new Map<string, (target: Target) => void>();
const sessions = new Map<string, Listener>();

/** Waits for the browser, so windows may be asked for at any time. */
export const stage: Promise<Stage> = begun.promise;

/** The page that will open at this address, or from the page with this id, still standing before its first request. */
export function expectPage(addressOrOpener: string, greet: (target: Target) => void): void {
  expected.set(addressOrOpener, greet);
}

/** Events of one session; the result ends this. */
export function hearSession(session: string, listener: Listener): () => void {
  sessions.set(session, listener);
  return () => sessions.delete(session);
}

/** What the application's pages may do without a question from the browser. */
const permissions = ['clipboard-read', 'notifications', 'local-fonts', 'persistent-storage'];

function permit(browser: Instance, downloads: string): void {
  const orders = permissions.map((name) =>
    browser.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin: origins.app }),
  );
  orders.push(keepDownloads(browser, downloads).then(() => ({})));
  for (const order of orders) order.catch((error) => console.error(error.message));
}

/** Milliseconds for which the browser's network process, the last to start, counts as alive once it has taken the key. */
const ALIVE = 1000;

let taken: number | undefined;

/** Whether that process may have died since. */
export const mayHaveDied = (): boolean => taken !== undefined && performance.now() - taken > ALIVE;

/**
 * Lets the browser's pages in. Its network process keeps the key in its memory and may die alone, such as of a full
 * one; then this is called again.
 */
export async function giveKey(browser: Instance): Promise<void> {
  const cookie = { name: key.name, value: key.value, url: origins.app, httpOnly: true, sameSite: 'Strict' };
  const give = () => browser.send('Storage.setCookies', { cookies: [cookie] });
  // Just after that death there is no answer.
  while (!(await Promise.race([give(), sleep(500)])));
  taken = performance.now();
}

/** Without the helper windows can't be led. The next start has it before any window opens, or takes another browser. */
async function startAnew(browser: Instance, fault: Error): Promise<void> {
  // Of one that has ended others have heard.
  await browser.send('Browser.getVersion');
  console.error(`${fault.message}\nLumivane starts again.`);
  forgetOwnWindows();
  relaunch();
  await finish(1);
}

const attachings = new WeakMap<Instance, Promise<unknown>>();

/** Gives the first orders, which a browser that is still starting carries out as soon as it is up. */
export function orderAhead({ browser, profile }: { browser: Instance; profile: string }): Promise<unknown> {
  const begun = attachings.get(browser);
  if (begun) return begun;
  browser.on((event) => {
    if (event.sessionId) sessions.get(event.sessionId)?.(event);
    else if (event.method === 'Target.attachedToTarget') greet(browser, event.params);
    else if (event.method === 'Target.detachedFromTarget') sessions.get(event.params.sessionId)?.(event);
  });
  const attaching = browser.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }],
  });
  // It may end before anybody waits for it.
  attaching.catch(() => {});
  attachings.set(browser, attaching);
  prepareOwnWindows(browser, profile);
  giveKey(browser).catch(() => {});
  return attaching;
}

export async function openStage(
  { browser, profile, downloads }: { browser: Instance; profile: string; downloads: string },
  hear: (news: { name: string; value: unknown }) => void,
): Promise<Stage> {
  const attaching = orderAhead({ browser, profile });
  const needed = Promise.withResolvers<void>();
  // A first window that needs no helper to open comes before it.
  const turn = hasOwnWindows().then<unknown>((has) => has && Promise.race([needed.promise, sleep(HELPER_LATER)]));
  const loading = turn.then(() => loadHelper(browser, profile, hear));
  // It may fail before anybody below waits for it.
  loading.catch(() => {});
  const helper = {
    async evaluate(expression: string) {
      needed.resolve();
      return (await loading).evaluate(expression);
    },
  };
  const up = Promise.all([attaching, hasOwnWindows().then<unknown>((has) => has || loading)]);
  await up.catch(async (error) => {
    // A browser that has ended says more about it than the broken pipe.
    const end = await Promise.race([browser.ended, sleep(1000)]);
    if (!end) throw new Error(`This browser can't show the application: ${error.message}`);
    throw new Error(`The browser ended while it started (${end.signal ?? `code ${end.code}`}).\n${end.said}`);
  });
  loading.catch((error) => startAnew(browser, error)).catch(() => {});
  const open = { browser, helper, offScreen: !hasDisplay() };
  begun.resolve(open);
  setImmediate(permit, browser, downloads);
  return open;
}

function greet(browser: Instance, { sessionId, targetInfo, waitingForDebugger }: Fields): void {
  const mark = [targetInfo.url, targetInfo.openerId].find((one) => expected.has(one));
  if (mark) {
    const welcome = expected.get(mark)!;
    expected.delete(mark);
    welcome({ id: targetInfo.targetId, session: sessionId });
    return;
  }
  if (!waitingForDebugger) return;
  // Nobody asked for it: a window that a page tried to open. Whoever tests over the debugging port may have their own.
  const alien = targetInfo.type === 'page' && (targetInfo.openerId || !debugPort());
  if (alien && !targetInfo.url.startsWith('devtools:')) {
    browser.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {});
    // Started by an icon of the browser's, it only has a window to show.
    if (targetInfo.url === installAddress) tellApp('activate');
    else if (!targetInfo.openerId) void habits().answerSystem?.(targetInfo.url);
  } else browser.send('Runtime.runIfWaitingForDebugger', {}, sessionId).catch(() => {});
}
