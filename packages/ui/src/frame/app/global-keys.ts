import { hasOpenLayer, isComposing } from '../../kit/controls/index.ts';
import { type GlobalKey, isMac, keyName, matchShortcut, writesSign } from '../../kit/shortcuts/index.ts';
import type { ReadingView } from './app-state.ts';
import { useAppStore } from './app-store.ts';
import { availableModes, switchMode } from './modes.ts';
import { isUndoing, runUndo } from './undo/run-undo.ts';
import { viewsFor } from './views.ts';
import { closeTabOrWindow, toggleImmersive } from './window-actions.ts';

/** Keys that a screen can take over: its own search field, or a side panel of its own. */
type Handover = 'search' | 'inspector';
type Taker = () => boolean;
const takers: Record<Handover, Taker[]> = { search: [], inspector: [] };

/** Offers a key to a screen first. It answers whether it took the key. Gives the function that ends this. */
export function takeKey(key: Handover, taker: Taker): () => void {
  takers[key].push(taker);
  return () => {
    takers[key] = takers[key].filter((other) => other !== taker);
  };
}

const taken = (key: Handover): boolean => takers[key].findLast((taker) => taker()) !== undefined;

export function toggleSearch(): void {
  const now = useAppStore.getState();
  if (taken('search')) return;
  if (now.mode === 'zarize' && now.screen === 'library' && !now.searchOpen) {
    if (!window.dispatchEvent(new Event('kq:vibe-search', { cancelable: true }))) return;
  }
  if (!now.searchOpen && viewsFor('search', now).length === 0) return;
  now.patch({ searchOpen: !now.searchOpen, botSettings: null });
}

export function toggleInspector(): void {
  const { inspectorOpen, patch } = useAppStore.getState();
  if (!taken('inspector')) patch({ inspectorOpen: !inspectorOpen });
}

const app = useAppStore.getState;
const toggleSidebar = () => app().patch({ sidebarOpen: !app().sidebarOpen });
const toggleSettings = () => app().patch({ settingsOpen: !app().settingsOpen, botSettings: null });

/** Shortcuts that work wherever the focus is; the first one that fits is taken. */
const EVERYWHERE: [id: string, run: () => void][] = [
  ['sidebar', toggleSidebar],
  ['inspector', toggleInspector],
  ['web.closeTab', closeTabOrWindow],
  ['search', toggleSearch],
  ['settings', toggleSettings],
];

type Command = () => boolean | undefined;
const commands: [id: GlobalKey, run: Command][] = [];

/**
 * Lets a shortcut of a feature work wherever the focus is, unless something lies over the page. The latest one is asked
 * first; one that answers false leaves the key to the others. In the catalogue it must be one that web pages hand back.
 */
export function registerGlobalKey(id: GlobalKey, run: Command): void {
  commands.unshift([id, run]);
}

registerGlobalKey('window.new', () => {
  const { newWindow } = app().platform ?? {};
  void newWindow?.();
  return newWindow !== undefined;
});
registerGlobalKey('menu', () => {
  const button = document.querySelector<HTMLElement>('.tb-menu');
  button?.click();
  return button !== null;
});
for (const mode of ['reading', 'zarize', 'browser', 'bot', 'music'] as const) {
  registerGlobalKey(`home.${mode}`, () => {
    const offered = availableModes(app()).some(({ id }) => id === mode);
    if (offered) switchMode(mode);
    return offered;
  });
}

const NO_TEXT = ['range', 'checkbox', 'radio', 'color', 'file', 'button'].map((type) => `[type=${type}]`).join();
const TEXT = `input:not(${NO_TEXT}), textarea, [contenteditable=true]`;
const LAYOUTS: readonly ReadingView[] = ['read', 'split', 'map', 'note'];

/** Whether keys that are pressed there type or change a text. */
export const isText = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(TEXT) !== null;
const isInText = ({ target }: KeyboardEvent): boolean => isText(target);

/** Answers whether it was one of these keys. Steps behind what lies over the page are not undone. */
function takeUndo(event: KeyboardEvent): boolean {
  const redo = matchShortcut(event, 'redo') || (event.ctrlKey && !event.metaKey && keyName(event) === 'Y');
  if (!redo && !matchShortcut(event, 'undo')) return false;
  event.preventDefault();
  // Who holds the key down wants no more steps once it is released.
  if (!hasOpenLayer() && (!event.repeat || !isUndoing())) void runUndo(redo, true);
  return true;
}

/** The browser takes a minus that stands on a digit's key, as on French keyboards, for the digit. */
function takeSmaller({ key, code, ctrlKey, altKey }: KeyboardEvent): boolean {
  const { winCommand } = app().platform ?? {};
  if (isMac() || !ctrlKey || altKey || key !== '-' || !code.startsWith('Digit') || !winCommand) return false;
  winCommand('smaller').catch(() => {});
  return true;
}

function onKey(event: KeyboardEvent): void {
  if (event.defaultPrevented || isComposing(event)) return;
  if (isInText(event) && writesSign(event, isMac())) return;
  const is = (id: string) => matchShortcut(event, id);
  const [, everywhere] = EVERYWHERE.find(([id]) => is(id)) ?? [];
  if (everywhere) {
    event.preventDefault();
    everywhere();
    return;
  }
  if ((!hasOpenLayer() && commands.some(([id, run]) => is(id) && run() !== false)) || takeSmaller(event)) {
    event.preventDefault();
    return;
  }

  if (isInText(event) || takeUndo(event)) return;
  // What lies over the page keeps these from changing the page behind it.
  if (hasOpenLayer()) return;
  const layout = app().mode === 'reading' ? LAYOUTS.find((view) => is(`view.${view}`)) : undefined;
  if (layout) app().patch({ view: layout });
  else if (is('sidebar2')) toggleSidebar();
  else if (is('immersive')) {
    event.preventDefault();
    toggleImmersive();
  }
}

export function installGlobalKeys(): () => void {
  window.addEventListener('keydown', onKey);
  return () => window.removeEventListener('keydown', onKey);
}

/** For a window that has no use for the other keys. */
export function installUndoKeys(): () => void {
  const onUndoKey = (event: KeyboardEvent) => {
    if (!event.defaultPrevented && !isComposing(event) && !isInText(event)) takeUndo(event);
  };
  window.addEventListener('keydown', onUndoKey);
  return () => window.removeEventListener('keydown', onUndoKey);
}
