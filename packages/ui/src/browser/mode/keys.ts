/*
 * Turns keydown events into browser actions, tab switches and reloads, listening in the capture
 * phase. `usualKey` returns an effect without running it, so a key that has none, or that is
 * pressed under an open layer, dialog or menu, travels on untouched.
 */
import { hasOpenLayer } from '../../kit/controls/index.ts';
import { comboOf, isMac } from '../../kit/shortcuts/index.ts';
import { ACTIONS, type ActionId } from '../tab-view/index.ts';
import { activateTab, activeTab, pageOf, useTabs } from '../tabs/index.ts';

function run(id: ActionId): void {
  const tab = activeTab();
  if (ACTIONS[id].can?.(tab) !== false) void ACTIONS[id].run(tab);
}

function turnTo(place: (at: number) => number): void {
  const { tabs, active, groups } = useTabs.getState();
  // Tabs in a collapsed group are skipped, except the active one, from whose index the step
  // starts.
  const shown = tabs.filter(
    ({ id, group }) => id === active || !groups.some((each) => each.id === group && each.collapsed),
  );
  // Wraps at both ends: with three shown tabs, a step on from index 2 gives 3 % 3 = 0, and a step
  // back from 0 gives -1, which `at` reads as the last.
  const next = shown.at(place(shown.findIndex(({ id }) => id === active)) % shown.length);
  if (next) activateTab(next.id);
}

const reloadFresh = () => activeTab().url && pageOf(activeTab().id).reload(true);

/** The keys that every browser has, which can't be rebound. */
function usualKey(event: KeyboardEvent): (() => unknown) | undefined {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  if (altKey) return undefined;
  if (key === 'F5') return ctrlKey || shiftKey ? reloadFresh : () => run('reload');
  const step = { Tab: shiftKey ? -1 : 1, PageDown: 1, PageUp: -1 }[key];
  if (step && ctrlKey) return () => turnTo((at) => at + step);
  // From here on the platform's own modifier counts, whereas the steps above take Ctrl on a Mac
  // too.
  if (!(isMac() ? metaKey : ctrlKey)) return undefined;
  if (comboOf(event) === 'Shift+Mod+R') return reloadFresh;
  const zoom = ({ '+': 'zoomIn', '=': 'zoomIn', '-': 'zoomOut', '0': 'zoomReset' } as const)[key];
  return zoom && (() => run(zoom));
}

/** Takes those keys before the page can, while the browser shows. */
export function takeUsualKeys(): () => void {
  function onKey(event: KeyboardEvent): void {
    const effect = usualKey(event);
    if (!effect || hasOpenLayer() || document.activeElement?.closest('[role=dialog], [role=menu]')) return;
    event.preventDefault();
    event.stopPropagation();
    effect();
  }
  addEventListener('keydown', onKey, true);
  return () => removeEventListener('keydown', onKey, true);
}
