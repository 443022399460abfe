import { isQuitting, tellApp } from '../application/index.ts';
import { hasDisplay } from '../browser/index.ts';
import type { AppWindow, WindowOptions } from '../types.ts';
import { habits } from './habits.ts';
import { keepStorage } from './page-storage.ts';
import { notificationClicked } from './presence.ts';
import { stage } from './stage.ts';
import { moveToOwnWindow } from './web-app.ts';
import { createWindow, type OwnWindow } from './window.ts';

type All = () => AppWindow[];
type OfPage = (page: number) => AppWindow | null;

const windows = new Map<number, OwnWindow>();
let count = 0;

const ownAll: All = () => [...windows.values()];
const ownOfPage: OfPage = (page) => windows.get(page) ?? null;
let all = ownAll;
let ofPage = ownOfPage;

/** Every window of the application, hidden ones too, in the order in which they were opened. */
export const allWindows: All = () => all();
export const windowOfPage: OfPage = (page) => ofPage(page);
export const focusedWindow = (): AppWindow | null => allWindows().find((window) => window.isFocused()) ?? null;

/** Puts other windows beside these, or takes some out; each function gets the one it replaces. */
export function replaceWindowList(list: {
  all?: (before: All) => AppWindow[];
  ofPage?: (page: number, before: OfPage) => AppWindow | null;
}): void {
  const [allBefore, ofPageBefore] = [all, ofPage];
  if (list.all) all = () => list.all!(allBefore);
  if (list.ofPage) ofPage = (page) => list.ofPage!(page, ofPageBefore);
}

let allHidden = false;

/** Where hidden windows are only minimised, they lie in the Dock unless the whole browser is hidden. */
async function hiding(on: boolean): Promise<void> {
  const { hideBrowser } = habits();
  // The user may have brought it back meanwhile, from the Dock.
  if (!hideBrowser || (on ? ownAll().some((window) => window.isVisible()) : !allHidden)) return;
  allHidden = on;
  await hideBrowser((await stage).browser, on);
}

/** Opens at once as far as the caller sees; what is asked of the window waits until it is there. */
export function openWindow(options: WindowOptions): AppWindow {
  const window = createWindow(++count, options, {
    focused: (on) => (hasDisplay() ? findFocus() : moveFocus(on.frame.browserId())),
    hiding,
    gone(gone) {
      windows.delete(gone.id);
      if (windows.size === 0 && !isQuitting()) tellApp('windowsGone');
    },
  });
  windows.set(window.id, window);
  const tellShown = () => tellApp('windowShown');
  window.page.then(tellShown, () => {});
  window.on('show', tellShown);
  return window;
}

function moveFocus(browserId: number | undefined): void {
  const list = [...windows.values()];
  const next = list.find((window) => window.isVisible() && window.frame.browserId() === browserId);
  for (const window of list) if (window !== next) window.setFocused(false);
  next?.setFocused(true);
}

let settling: NodeJS.Timeout | undefined;

/** Reports of the focus flicker while windows open and ask, so the browser is asked once they have settled. */
function findFocus(): void {
  clearTimeout(settling);
  settling = setTimeout(async () => {
    const { helper } = await stage;
    const ask = 'chrome.windows.getAll().then((all) => all.find((one) => one.focused)?.id)';
    helper.evaluate(ask).then(
      (id) => moveFocus(id as number | undefined),
      () => {},
    );
  }, 30);
}

/** The browser's menu offers to show a page of ours among others, below an address bar. */
async function takeOutOfTab(browserId: number): Promise<void> {
  for (const window of windows.values()) {
    await window.frame.look();
    if (window.frame.browserId() !== browserId) continue;
    await moveToOwnWindow(await window.page, (await stage).helper);
    await window.frame.look();
  }
}

/** What the helper reports about the browser's windows and notifications. */
export function hearHelper({ name, value }: { name: string; value: unknown }): void {
  if (name === 'onClicked') notificationClicked(String(value));
  if (name === 'onMadeTab') void takeOutOfTab(Number(value));
  if (name === 'onFocusChanged' && hasDisplay()) findFocus();
  const changed = name === 'onBoundsChanged' ? (value as { id: number }).id : undefined;
  for (const window of windows.values())
    if (changed === undefined || window.frame.browserId() === changed) window.frame.look();
}

export const keepPageStorage = (): void => keepStorage(() => windows.values().next().value?.page);

/** Lets every page say its last words, then closes all windows. */
export const leaveAll = async (): Promise<void> => {
  await Promise.all([...windows.values()].map((window) => window.leave()));
};
