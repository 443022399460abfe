/*
 * Registers the handlers through which pages open, close, zoom and theme windows, and ties unsaved
 * words to quitting. Handlers that act on a window get the sender's, which may be null; `control`
 * answers with a state, while `carryOut` only acts. What pages report on 'win:unsaved' is what
 * `askBeforeQuitting` consults when the application wants to quit.
 */
import type { WindowAction, WindowCommand } from '@lumivane/core/channels';
import { type AppWindow, type EditCommand, onApp, setThemeSource } from '@lumivane/runtime';
import { quitByUser } from '../background/index.ts';
import { handle } from '../channels/index.ts';
import { createWindow } from './create.ts';
import { askBeforeQuitting, reportUnsaved } from './unsaved.ts';

export { createWindow } from './create.ts';
export { closingWindows, reloadWhenSaved } from './unsaved.ts';

const themes = ['system', 'light', 'dark'] as const;

/** Acts on the sender's window, and tells whether it is full screen or maximised. */
async function control(window: AppWindow | null, action: WindowAction): Promise<boolean> {
  if (!window) return false;
  // Only 'full' answers about full screen; the other actions fall through and answer whether the
  // window is maximised once they are done.
  if (action === 'full') return window.isFullScreen();
  if (action === 'min') await window.minimise();
  if (action === 'max') await window.setMaximised(!window.isMaximised());
  if (action === 'close') window.close();
  return window.isMaximised();
}

/**
 * `carryOut` tests commands against these keys before it falls back to `edit`, so a key added here
 * no longer reaches `edit`.
 */
const ZOOM = { smaller: -1, actualSize: 0, larger: 1 } as const;

async function carryOut(window: AppWindow | null, command: WindowCommand): Promise<void> {
  if (command === 'quit') await quitByUser();
  else if (command === 'fullScreen') await window?.setFullScreen(!window.isFullScreen());
  else if (command in ZOOM) await window?.zoom(ZOOM[command as keyof typeof ZOOM]);
  else await window?.edit(command as EditCommand);
}

/** What pages ask about their windows. The window's own buttons are the system's, so nothing moves or hides them. */
export function registerWindows(): void {
  handle('win:new', () => void createWindow());
  handle('win:close', ({ window }) => window?.close());
  handle('win:unsaved', ({ window }, unsaved) => {
    // Anything but 'asking' or a real `true` counts as no unsaved words, which lets a waiting
    // close or quit go on.
    if (window) reportUnsaved(window, unsaved === 'asking' ? unsaved : unsaved === true);
  });
  onApp('beforeQuit', askBeforeQuitting);
  handle('win:theme', (_, source) => {
    if (themes.includes(source)) setThemeSource(source);
  });
  handle('win:buttons', () => {});
  handle('win:lights', () => {});
  handle('win:ctl', ({ window }, action) => control(window, action));
  handle('win:command', ({ window }, command) => carryOut(window, command));
}
