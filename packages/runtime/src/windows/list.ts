import { isQuitting, tellApp } from '../application/index.ts';
import type { AppWindow, WindowOptions } from '../types.ts';
import { stage } from './stage.ts';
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

/** Opens at once as far as the caller sees; what is asked of the window waits until it is there. */
export function openWindow(options: WindowOptions): AppWindow {
  const window = createWindow(++count, options, {
    arrived: findFocus,
    focused: (on) => moveFocus(on.frame.browserId()),
    gone(gone) {
      windows.delete(gone.id);
      if (windows.size === 0 && !isQuitting()) tellApp('windowsGone');
    },
  });
  windows.set(window.id, window);
  return window;
}

function moveFocus(browserId: number | undefined): void {
  const list = [...windows.values()];
  const next = list.find((window) => window.isVisible() && window.frame.browserId() === browserId);
  for (const window of list) if (window !== next) window.setFocused(false);
  next?.setFocused(true);
}

/** Reports of the focus flicker while windows open and ask, so the browser is asked when they settle. */
async function findFocus(): Promise<void> {
  const { helper, offScreen } = await stage;
  if (offScreen) return;
  const ask = 'chrome.windows.getAll().then((all) => all.find((one) => one.focused)?.id)';
  moveFocus((await helper.evaluate(ask)) as number | undefined);
}

let settling: NodeJS.Timeout | undefined;

/** What the helper reports about the browser's windows. */
export function hearHelper({ name, value }: { name: string; value: unknown }): void {
  const look = (id?: number) => {
    for (const window of windows.values()) if (!id || window.frame.browserId() === id) window.frame.look();
  };
  if (name === 'onBoundsChanged') {
    look((value as { id: number }).id);
    return;
  }
  clearTimeout(settling);
  settling = setTimeout(() => {
    findFocus().catch(() => {});
    look();
  }, 30);
}

/** Lets every page say its last words, then closes all windows. */
export const leaveAll = async (): Promise<void> => {
  await Promise.all([...windows.values()].map((window) => window.leave()));
};
