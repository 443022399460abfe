/*
 * Opens the window for a single file, with the file's id in the address, and registers it with
 * `countWindow`. Its size follows from the kind of file, its place from the focused window.
 */
import { basename } from 'node:path';
import { type AppWindow, type Bounds, focusedWindow, openWindow } from '@lumivane/runtime';
import { countWindow, type WindowRole } from '../window-list/index.ts';
import { quickKindOf } from './kinds.ts';

const role: WindowRole = 'quick';
const wide: ReturnType<typeof quickKindOf>[] = ['slides', 'video', 'sheet', 'inkcanvas'];
const step = 28;

/** Whether a window shows a single file. */
export const isQuickWindow = (window: Pick<AppWindow, 'role'>): boolean => window.role === role;

/** A size that suits the kind of file, a little beside the file that was in use. */
function placeFor(path: string, focused: Pick<AppWindow, 'role' | 'isFullScreen' | 'bounds'> | null): Partial<Bounds> {
  const kind = quickKindOf(path);
  const size = { width: wide.includes(kind) ? 1120 : 880, height: kind === 'audio' ? 640 : 980 };
  // Without x and y the place is left open; only another such window that isn't full screen serves
  // as a starting point.
  if (!focused || !isQuickWindow(focused) || focused.isFullScreen()) return size;
  const { x, y } = focused.bounds();
  // Beside a window at 100, 60 the new one opens at 128, 88, so both stay visible.
  return { x: x + step, y: y + step, ...size };
}

export function createQuickWindow(id: string, path: string): AppWindow {
  const window = openWindow({
    address: `/index.html#quick-open=${encodeURIComponent(id)}`,
    role,
    title: basename(path),
    bounds: placeFor(path, focusedWindow()),
    minimum: { width: 380, height: 300 },
  });
  countWindow(window);
  return window;
}
