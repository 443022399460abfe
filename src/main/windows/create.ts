import { type AppWindow, focusedWindow, openWindow } from '@lumivane/runtime';
import { keepAliveOnClose } from '../background/index.ts';
import { sendTo } from '../channels/index.ts';
import { countWindow, type WindowRole } from '../window-list/index.ts';
import { placeBeside } from './placement.ts';
import { askBeforeClosing } from './unsaved.ts';

interface LibraryWindow {
  /** Made without being shown, to be brought back later. */
  hidden?: boolean;
  /** The window in which bots use the library, and which nobody ever sees. */
  role?: 'uihost';
}

/** Lets pages that draw their own window buttons follow the window's state. */
function reportState(window: AppWindow): void {
  if (process.platform === 'win32') {
    window.on('maximised', (on) => sendTo(window, 'win:maxed', on));
    window.on('fullScreen', (on) => sendTo(window, 'win:full', on));
  }
  if (process.platform === 'darwin') {
    window.on('fullScreen', (on) => sendTo(window, 'menu:command', on ? 'win.full' : 'win.unfull'));
  }
}

/** A page that breaks down loads anew, unless it did so a moment ago: then the user decides. */
function revive(window: AppWindow): void {
  let last = Number.NEGATIVE_INFINITY;
  window.on('crashed', () => {
    const now = performance.now();
    if (now - last > 60_000) window.reload().catch((error) => console.error(error));
    last = now;
  });
}

/** Opens a window on the library. */
export function createWindow({ hidden, role }: LibraryWindow = {}): AppWindow {
  if (role === 'uihost') return openWindow({ address: '/index.html?role=uihost', role, background: true });
  const window = openWindow({
    address: '/index.html',
    role: 'library' satisfies WindowRole,
    title: 'Lumivane',
    bounds: placeBeside(focusedWindow()),
    minimum: { width: 420, height: 360 },
    hidden,
  });
  askBeforeClosing(window);
  keepAliveOnClose(window);
  countWindow(window);
  reportState(window);
  revive(window);
  return window;
}
