import type { AppState } from '../../frame/app/index.ts';
import { useAppStore } from '../../frame/app/index.ts';
import { readerFor, restoreSplit, showFocused, showInSplit, useSplitStore } from '../reading/index.ts';

function follow(now: AppState, before: AppState): void {
  if (now.set === null || !now.vault) return;
  if (now.set !== before.set || now.vault !== before.vault) {
    restoreSplit(now.set);
    if (!useSplitStore.getState().on) return;
    // A set that opens for one of its sources shows that one.
    if (now.navTarget && now.source !== null) showInSplit(now.source);
    else showFocused();
  } else if (now.source !== before.source && now.source !== null && useSplitStore.getState().set === now.set) {
    showInSplit(now.source);
  }
}

/** The file is on its way while the window still draws the answer to the click. */
function beginReading({ vault, set, source, view }: AppState, before: AppState): void {
  if (!vault || set === null || source === null || (source === before.source && set === before.set)) return;
  if (view !== 'read' && view !== 'split') return;
  const entry = vault.sets.get(set)?.sources.find(({ path }) => path === source);
  if (entry) readerFor(entry)?.begin?.(entry);
}

/** Keeps the panes of split reading and the window's open source together; gives the function that ends this. */
export const followApp = (): (() => void) =>
  useAppStore.subscribe((now, before) => {
    beginReading(now, before);
    follow(now, before);
  });
