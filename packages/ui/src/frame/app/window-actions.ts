import { tx } from '@lumivane/core/i18n';
import { withKeys } from '../../kit/shortcuts/index.ts';
import { useAppStore } from './app-store.ts';

let closeTab: (() => void) | null = null;

/** Lets the browser mode close its current tab in place of the window. */
export function setTabCloser(close: (() => void) | null): void {
  closeTab = close;
}

/** In the browser mode closes the current tab, elsewhere the window. */
export function closeTabOrWindow(): void {
  const { mode, platform } = useAppStore.getState();
  if (mode === 'browser' && closeTab) closeTab();
  else void platform?.closeWindow?.();
}

/** Hides or shows the top bar, and with it the window's own buttons where the system lets a page do so. */
export function toggleImmersive(): void {
  const { immersive, platform, patch, showToast } = useAppStore.getState();
  patch({ immersive: !immersive });
  void platform?.windowButtons?.(immersive);
  if (!immersive) showToast(withKeys(tx('顶栏藏起来了：把指针移到窗口顶端，或再按一次 ⇧⌘F'), 'immersive'));
}

/** Opens the settings at one of their pages, or where they were. */
export function openSettings(page?: string): void {
  useAppStore
    .getState()
    .patch({ settingsOpen: true, botSettings: null, ...(page !== undefined && { settingsPage: page }) });
}
