import { bindingOf } from './bindings.ts';
import { SHORTCUT_CATALOG, type ShortcutEntry } from './catalog.ts';
import { isMac } from './combo.ts';

/** Bindings that embedded web pages hand back to the interface. */
export interface GuestKeys {
  /** From every embedded page. */
  all: string[];
  /** From the pages of the built-in browser. */
  web: string[];
  /** Those of `all` that the page keeps while they type a character there. */
  soft: string[];
}

/** What browsers outside macOS also understand: reload, address bar, next and previous tab. */
const BROWSER_HABITS = ['F5', 'Alt+D', 'Mod+Tab', 'Shift+Mod+Tab'];
/** Tabs by their number. */
const TAB_NUMBERS = Array.from({ length: 9 }, (_, index) => `Mod+${index + 1}`);

const idsFrom = (pages: ShortcutEntry['fromPages']): string[] =>
  SHORTCUT_CATALOG.filter(({ fromPages }) => fromPages === pages).map(({ id }) => id);

function bindingsOf(ids: readonly string[]): string[] {
  const bindings = ids
    .map(bindingOf)
    .filter(Boolean)
    .flatMap((binding) => (isMac() ? binding : [binding, binding.replace('Ctrl+', 'Mod+')]));
  return [...new Set(bindings)];
}

export function guestKeyLists(bots: boolean, music: boolean, extra: boolean): GuestKeys {
  const off = [...(bots ? [] : ['home.bot']), ...(music ? [] : ['home.music'])];
  const isOn = (id: string) => !off.includes(id);
  const habits = isMac() ? [] : [...BROWSER_HABITS, ...(extra ? TAB_NUMBERS : [])];
  return {
    all: bindingsOf(idsFrom('all').filter(isOn)),
    web: [...new Set([...bindingsOf(idsFrom('browser')), ...habits])],
    soft: bindingsOf(['home.bot', 'home.music'].filter(isOn)),
  };
}
