import type { WindowAction } from '@lumivane/core/channels';
import { type AppWindow, onApp, setThemeSource } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { createWindow } from './create.ts';
import { askBeforeQuitting, reportUnsaved } from './unsaved.ts';

export { createWindow } from './create.ts';
export { reloadWhenSaved } from './unsaved.ts';

const themes = ['system', 'light', 'dark'] as const;

/** Acts on the sender's window, and tells whether it is full screen or maximised. */
async function control(window: AppWindow | null, action: WindowAction): Promise<boolean> {
  if (!window) return false;
  if (action === 'full') return window.isFullScreen();
  if (action === 'min') await window.minimise();
  if (action === 'max') await window.setMaximised(!window.isMaximised());
  if (action === 'close') window.close();
  return window.isMaximised();
}

/** What pages ask about their windows. The window's own buttons are the system's, so nothing moves or hides them. */
export function registerWindows(): void {
  handle('win:new', () => void createWindow());
  handle('win:close', ({ window }) => window?.close());
  handle('win:unsaved', ({ window }, unsaved) => {
    if (window) reportUnsaved(window, unsaved === 'asking' ? unsaved : unsaved === true);
  });
  onApp('beforeQuit', askBeforeQuitting);
  handle('win:theme', (_, source) => {
    if (themes.includes(source)) setThemeSource(source);
  });
  handle('win:buttons', () => {});
  handle('win:lights', () => {});
  handle('win:ctl', ({ window }, action) => control(window, action));
}
