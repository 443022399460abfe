import type { AppState } from '../../frame/app/index.ts';
import { useAppStore } from '../../frame/app/index.ts';
import { restoreSplit, showFocused, showInSplit, useSplitStore } from '../reading/index.ts';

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

/** Keeps the panes of split reading and the window's open source together; gives the function that ends this. */
export const followApp = (): (() => void) => useAppStore.subscribe(follow);
