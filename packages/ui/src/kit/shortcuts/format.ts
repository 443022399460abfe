import { keyName, tx } from '@lumivane/core/i18n';
import { isMac } from './combo.ts';

const ARROWS: Readonly<Record<string, string>> = {
  ArrowUp: '↑',
  ArrowDown: '↓',
  ArrowLeft: '←',
  ArrowRight: '→',
  Escape: 'Esc',
};
const MAC_KEYS: Readonly<Record<string, string>> = { Enter: '↩', Backspace: '⌫', Tab: '⇥' };
const MAC_MODIFIERS: Readonly<Record<string, string>> = { Ctrl: '⌃', Alt: '⌥', Shift: '⇧', Mod: '⌘' };
const OTHER_MODIFIERS: Readonly<Record<string, string>> = {
  Ctrl: 'Ctrl',
  Mod: 'Ctrl',
  Alt: 'Alt',
  Shift: 'Shift',
  Meta: 'Win',
};

function keyText(key: string): string {
  if (key === 'Space') return tx('空格');
  if (isMac()) return ARROWS[key] ?? MAC_KEYS[key] ?? key;
  return ARROWS[key] ?? (key === 'Backspace' ? 'Delete' : key);
}

/** The names in the order of the list; those outside it come first. */
const sorted = (names: string[], order: readonly string[]): string[] =>
  names.toSorted((a, b) => order.indexOf(a) - order.indexOf(b));

/** A binding as this system writes keys: `⇧⌘Z` or `Ctrl+Shift+Z`. A description in words stays as it is. */
export function formatShortcut(binding: string): string {
  if (binding === '' || /\s/.test(binding)) return binding;
  const held = binding.split('+');
  const key = keyText(held.pop() as string);
  if (isMac()) {
    const glyphs = sorted(held, ['Ctrl', 'Alt', 'Shift', 'Mod']).map((name) => MAC_MODIFIERS[name] ?? name);
    return [...glyphs, key].join('');
  }
  const names = [...new Set(held.map((name) => OTHER_MODIFIERS[name] ?? name))];
  return [...sorted(names, ['Ctrl', 'Alt', 'Shift', 'Win']), key].map(keyName).join('+');
}
