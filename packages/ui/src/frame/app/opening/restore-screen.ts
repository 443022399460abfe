import type { Vault } from '@lumivane/core/library';
import { isNarrow } from '../../../kit/appearance/index.ts';
import { useAppStore } from '../app-store.ts';
import { rememberReadingScreen } from '../modes.ts';
import { resumeFeed } from '../phone-start.ts';
import { isPlaceRead } from './first-sets.ts';
import { lastPlaceIn, lastScreen } from './last-screen.ts';

let restored = false;

/** Counts the start as over: from now on no practice feed is resumed, and places are remembered. */
export function markRestored(): void {
  restored = true;
}

/**
 * Returns to the place of the last visit. With `prepareOnly`, while another mode shows, the place only waits for the
 * reading mode to be entered.
 */
export async function restoreScreen(vault: Vault, prepareOnly = false): Promise<void> {
  const app = useAppStore.getState();
  const last = lastScreen.get();
  const first = !restored;
  markRestored();

  if (first && app.platform?.shell === 'mobile') {
    const feed = resumeFeed(vault, last.set);
    if (feed) {
      app.patch({ mode: 'reading' });
      app.openSet(feed.set);
      app.patch({ practice: 'feed', feedAll: feed.all, sidebarOpen: false });
      return;
    }
  }

  if (last.screen !== 'set' || last.set === null || !vault.sets.has(last.set)) return;
  if (prepareOnly && app.mode !== 'reading') {
    rememberReadingScreen('set');
    const view = last.view === 'split' || last.view === 'map' || last.view === 'note' ? last.view : 'read';
    app.patch({ set: last.set, ...lastPlaceIn(vault, last.set), view });
    return;
  }
  app.openSet(last.set);
  // Before, it would be remembered as a visit to the overview, and the set would open at its first source.
  app.patch({ view: last.view });
  if (app.mode !== 'reading') {
    rememberReadingScreen('set');
    app.patch({ screen: 'library', ...(!isNarrow() && { sidebarOpen: true }) });
  }
}

/** Keeps the record of the last visit up to date, once the start has returned to the former one. */
export function rememberPlaces(): () => void {
  return useAppStore.subscribe((now, before) => {
    if (!restored || now.mode !== 'reading' || !now.vault || !isPlaceRead(now)) return;
    const { screen, set, source, map, view } = now;
    const moved =
      screen !== before.screen ||
      set !== before.set ||
      source !== before.source ||
      map !== before.map ||
      view !== before.view;
    // A library that has just been opened stands at its overview until its last place is restored.
    if (moved && now.vault === before.vault) lastScreen.set({ screen, set, source, map, view });
  });
}
