import { type AppWindow, allWindows } from '@lumivane/runtime';
import { sendTo } from '../channels/index.ts';

/**
 * What a window is for. `uihost` is the hidden library window in which bots run library tools, `phone` the stand-in for
 * a phone's page, `service` the hidden window that reads documents for the search.
 */
export type WindowRole = 'library' | 'uihost' | 'service' | 'quick' | 'phone';

/** Whether it only works for others, and nobody ever sees it. */
export const isUnseen = ({ role }: AppWindow): boolean => role === 'uihost' || role === 'service';

/** The user's own library windows, hidden ones too. Background mode is about these. */
export const realWindows = (): AppWindow[] =>
  allWindows().filter((window) => !window.isDestroyed() && window.role === 'library');

/** Every window that shows something to somebody; conversations are mirrored between these. */
export const openWindows = (): AppWindow[] =>
  allWindows().filter((window) => !window.isDestroyed() && !isUnseen(window));

/** Closes what only works in the background once the last window is gone, so that the application can end. */
function checkLastWindow(): void {
  if (process.platform === 'darwin') return;
  if (openWindows().length > 0) return;
  for (const window of allWindows()) if (isUnseen(window)) window.destroy();
}

let expected = () => 0;

/** Counts windows that may come back at any time: the others go on telling what happens, so that they need only catch up. */
export function expectWindows(count: () => number): void {
  expected = count;
}

export const windowCount = (): number => openWindows().length + expected();

export function announceCount(): void {
  const count = windowCount();
  for (const window of openWindows()) sendTo(window, 'chat:windows', count);
}

const focusListeners = new Set<() => void>();

/** Calls back whenever any window gains the focus. */
export const onWindowFocus = (listener: () => void): void => void focusListeners.add(listener);

/** Counts a window among the open ones. Every window that can be seen comes here when it is made. */
export function countWindow(window: AppWindow): void {
  window.on('loaded', announceCount);
  window.on('focus', () => {
    for (const listener of focusListeners) listener();
  });
  window.on('closed', () => {
    announceCount();
    checkLastWindow();
  });
}

/** Work that outlives its window goes on in another library window, where there is one. */
export const orAnotherWindow = (window: AppWindow): AppWindow =>
  window.isDestroyed() ? (realWindows()[0] ?? window) : window;
