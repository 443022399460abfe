/*
 * Binds each action that has a shortcut to a global key. The tab is chosen at the moment of the
 * key press, from the browser mode or from where the keyboard is.
 */
import { registerGlobalKey, useAppStore } from '../../frame/app/index.ts';
import { bindingOf } from '../../kit/shortcuts/index.ts';
import { activeTab, type BrowserTab, tabById } from '../tabs/index.ts';
import { ACTIONS, type Action } from './actions.ts';

let isRegistered = false;

/** Outside the browser mode a tab takes keys while it has the keyboard, but none that need the strip. */
function tabFor(action: Action): BrowserTab | undefined {
  if (useAppStore.getState().mode === 'browser') return activeTab();
  if (action === ACTIONS.newTab || action === ACTIONS.reopen) return undefined;
  return tabById(document.activeElement?.closest<HTMLElement>('.web-view')?.dataset.tab ?? '');
}

export function registerShortcuts(): void {
  if (isRegistered) return;
  isRegistered = true;
  for (const action of Object.values(ACTIONS)) {
    const { shortcut } = action;
    if (!shortcut) continue;
    registerGlobalKey(shortcut, () => {
      const tab = tabFor(action);
      const focused = document.activeElement;
      // A binding with an arrow is left to a text field that has the keyboard, except a
      // `guest-keys` textarea.
      const movesCaret = bindingOf(shortcut)?.includes('Arrow') && focused?.matches('input, textarea:not(.guest-keys)');
      if (!tab || movesCaret) return false;
      // Inside `.web-window`, or when the action can't run, nothing happens, yet the key still
      // counts as handled.
      if (!focused?.closest('.web-window') && action.can?.(tab) !== false) void action.run(tab);
      return true;
    });
  }
}
