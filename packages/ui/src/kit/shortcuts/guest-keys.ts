import { bindingOf } from './bindings.ts';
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

const IN_BROWSER = [
  'sidebar',
  'inspector',
  'settings',
  'menu',
  'window.new',
  'nav.back',
  'nav.forward',
  'web.address',
  'web.newTab',
  'web.closeTab',
  'web.reload',
  'web.back',
  'web.forward',
  'web.reopen',
  'web.find',
  'web.history',
  'web.bookmark',
  'web.translate',
  'panel.overview',
];

/** What browsers outside macOS also understand: reload, address bar, next and previous tab. */
const BROWSER_HABITS = ['F5', 'Alt+D', 'Mod+Tab', 'Shift+Mod+Tab'];
/** Tabs by their number. */
const TAB_NUMBERS = Array.from({ length: 9 }, (_, index) => `Mod+${index + 1}`);

function bindingsOf(ids: readonly string[]): string[] {
  const bindings = ids
    .map(bindingOf)
    .filter(Boolean)
    .flatMap((binding) => (isMac() ? binding : [binding, binding.replace('Ctrl+', 'Mod+')]));
  return [...new Set(bindings)];
}

export function guestKeyLists(bots: boolean, music: boolean, extra: boolean): GuestKeys {
  const soft = [...(bots ? ['home.bot'] : []), ...(music ? ['home.music'] : [])];
  const habits = isMac() ? [] : [...BROWSER_HABITS, ...(extra ? TAB_NUMBERS : [])];
  return {
    all: bindingsOf(['home.reading', 'home.zarize', 'home.browser', ...soft]),
    web: [...new Set([...bindingsOf(IN_BROWSER), ...habits])],
    soft: bindingsOf(soft),
  };
}
