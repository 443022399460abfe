// Installed in the browser's profile, the application gets windows with its own name and icon and without a title bar.
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { getFolder } from '../application/index.ts';
import {
  choosesBounds,
  type Fields,
  hasDisplay,
  installedNote,
  isInstalled,
  type Protocol,
  windowClass,
  windowSystem,
} from '../browser/index.ts';
import { installAddress, origins } from '../server/index.ts';
import type { Bounds } from '../types.ts';
import type { Page } from './page.ts';
import type { Stage } from './stage.ts';

/** Milliseconds. A browser that knows the orders answers far sooner. */
const PATIENCE = 10_000;
/** The first window comes first. */
const INSTALL_LATER = 3000;

/** Milliseconds until a new window stands on the desktop. */
const STANDING = 500;

type Target = Pick<Protocol, 'send'>;

let browser: Target;
let profile = '';
let isReady: Promise<boolean> = Promise.resolve(false);

const order = (method: string, params: Fields = {}, target = browser) =>
  target.send(`PWA.${method}`, { manifestId: `${origins.app}/`, ...params });

/** Somebody waits for a window meanwhile. Before the browser is `up` it can't answer. */
async function soon<Answer>(answer: Promise<Answer>, up: Promise<unknown> = Promise.resolve()): Promise<Answer> {
  const first = await Promise.race([answer, up.then(() => sleep(PATIENCE, null, { ref: false }))]);
  if (first === null) throw new Error('the browser does not answer');
  return first;
}

/** Otherwise its pages would open in tabs, below the browser's own bars. */
const askForWindows = () => order('changeAppUserSettings', { displayMode: 'standalone' });

async function install(): Promise<void> {
  // One that has ended meanwhile says nothing of what is installed in it.
  await browser.send('Browser.getVersion');
  forgetOwnWindows();
  await order('install', { installUrlOrBundleUrl: installAddress });
  // The browser lays an icon there that would start it alone.
  rmSync(join(getFolder('desktop'), `${windowClass}.desktop`), { force: true });
  await askForWindows();
  writeFileSync(installedNote(profile), 'new');
}

/**
 * At the installation the browser makes shortcuts on Windows, which an isolated instance must not. On macOS it makes an
 * application, beside the copy of the browser that already stands for this one in the Dock.
 */
const mayInstall = () =>
  hasDisplay() && (process.platform === 'linux' || (process.platform === 'win32' && !process.env.KQ_USER_DATA));

/**
 * Finds the installed application. Where there is none it is installed for the next start, and windows keep their title bars.
 * The browser may still be starting.
 */
export function prepareOwnWindows(running: Target, itsProfile: string): void {
  if (!mayInstall()) return;
  [browser, profile] = [running, itsProfile];
  const up = running.send('Browser.getVersion');
  const found = isInstalled(profile, 'kept') ? soon(askForWindows(), up) : Promise.reject();
  isReady = found.then(
    () => true,
    () => false,
  );
  const installLater = async () => {
    if (await isReady) return;
    const isUp = await up.then(
      () => sleep(INSTALL_LATER, true, { ref: false }),
      () => false,
    );
    // Another one may have taken its place.
    if (isUp && browser === running) await install();
  };
  installLater().catch(tell);
}

/** Whether windows can be had that need no helper to open. */
export const hasOwnWindows = (): Promise<boolean> => isReady;

/** Lets the next start begin without them. */
export const forgetOwnWindows = (): void => rmSync(installedNote(profile), { force: true });

const tell = (error: Error) => console.error(`Windows keep their title bars: ${error.message}`);

type Fit = (place: Bounds) => Promise<Partial<Bounds>>;

/** Puts a window where `fit` wants it, if the browser has not by itself: it remembers the last one's place. */
async function place(targetId: string, fit: Fit): Promise<void> {
  if (!choosesBounds()) return;
  const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId });
  const { left, top, width, height, windowState } = bounds;
  const move = (change: Fields) => browser.send('Browser.setWindowBounds', { windowId, bounds: change });
  if (windowState !== 'normal') await move({ windowState: 'normal' });
  const wanted = await fit({ x: left, y: top, width, height });
  const isThere = wanted.x === left && wanted.y === top && wanted.width === width && wanted.height === height;
  if (isThere && windowState === 'normal') return;
  // There a new window gets its first size from the desktop, over any that it has asked for before.
  if (windowSystem() === 'wayland') await sleep(STANDING);
  await move({ left: wanted.x, top: wanted.y, width: wanted.width, height: wanted.height });
}

/** Opens an address in a window without a title bar; false when there is none to be had. */
export async function openOwnWindow(url: string, fit: Fit): Promise<boolean> {
  if (!(await isReady)) return false;
  try {
    const { targetId } = await soon(order('launch', { url }));
    await place(targetId, fit).catch(() => {});
    return true;
  } catch (error) {
    tell(error as Error);
    isReady = Promise.resolve(false);
    return false;
  }
}

const BROWSER_WINDOWS = `chrome.windows.getAll({ windowTypes: ['normal'] }).then((all) => all.map(({ id }) => id))`;

/** Moves a page out of its window into a new plain one. */
export const moveToPlainWindow = (windowId: number, helper: Stage['helper']): Promise<unknown> =>
  helper.evaluate(`chrome.tabs.query({ windowId: ${windowId} })
    .then(([{ id: tabId }]) => chrome.windows.create({ tabId, type: 'popup' })).then(() => 0)`);

/** Moves a page into such a window, without loading it anew; false when it stays where it is. */
export async function moveToOwnWindow(page: Page, helper: Stage['helper']): Promise<boolean> {
  if (!(await isReady)) return false;
  const list = async () => (await helper.evaluate(BROWSER_WINDOWS)) as number[];
  try {
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: page.id });
    const others = (await list()).filter((id) => id !== windowId);
    await soon(order('openCurrentPageInApp', {}, page));
    // The browser puts an empty window in the place of the former one.
    const empty = (await list()).filter((id) => !others.includes(id));
    await helper.evaluate(`Promise.allSettled([${empty}].map((id) => chrome.windows.remove(id))).then(() => 0)`);
    return true;
  } catch (error) {
    tell(error as Error);
    return false;
  }
}
