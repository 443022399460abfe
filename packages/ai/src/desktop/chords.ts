/*
 * Reads a written key combination into modifiers, one key and a uniform spelling, and tells what
 * such a combination would type. `parseCombo` brings other spellings to one form through the
 * tables, and `typedBy` relies on that form. Both answer `undefined` rather than guess.
 */
import type { KeyCombo } from './types.ts';

const MODIFIERS: Record<string, string> = {
  ...{ cmd: 'cmd', command: 'cmd', super: 'cmd' },
  ...{ ctrl: 'ctrl', control: 'ctrl' },
  ...{ alt: 'alt', option: 'alt', opt: 'alt' },
  ...{ shift: 'shift', meta: 'meta', win: 'meta', windows: 'meta' },
};

/**
 * `backspace` becomes `delete`, so a written `delete` means that same key, while `del` is the
 * forward one.
 */
const KEYS: Record<string, string> = {
  ...{ enter: 'return', ret: 'return', esc: 'escape', spacebar: 'space' },
  ...{ backspace: 'delete', del: 'forwarddelete', forward_delete: 'forwarddelete' },
  ...{ arrowup: 'up', arrowdown: 'down', arrowleft: 'left', arrowright: 'right' },
  ...{ page_up: 'pageup', pgup: 'pageup', page_down: 'pagedown', pgdn: 'pagedown', ins: 'insert' },
};

/** Keys by name that type a character. */
export const NAMED_CHARACTERS: Record<string, string> = {
  ...{ comma: ',', period: '.', slash: '/', semicolon: ';', quote: "'", leftbracket: '[', rightbracket: ']' },
  ...{ backslash: '\\', minus: '-', equal: '=', grave: '`', space: ' ' },
};

const LONGEST = 40;

/** Reads keys pressed together, such as `Cmd + Shift + Z`. */
export function parseCombo(given: unknown): KeyCombo | undefined {
  const text = typeof given === 'string' ? given.trim() : '';
  if (!text || text.length > LONGEST) return undefined;
  const parts = text.split('+').map((part) => part.trim());
  // The last part is the key: `Cmd + Shift + Z` gives `cmd+shift+z`. A plus sign can't be the key,
  // as splitting `cmd++` leaves an empty last part.
  const written = parts.pop()!;
  // The set drops doubles, so `cmd+command+s` has one `cmd`. An unknown modifier such as `foo`
  // leaves an `undefined`, which the next line refuses.
  const mods = [...new Set(parts.map((part) => MODIFIERS[part.toLowerCase()]))];
  if (!written || !mods.every((mod) => mod !== undefined)) return undefined;
  const known = KEYS[written.toLowerCase()] ?? written;
  // A letter by itself keeps its case, since `Z` alone types a capital; beside modifiers it is
  // made small.
  const key = known.length > 1 || mods.length > 0 ? known.toLowerCase() : known;
  if (!/^(?:[a-z\d]+|[A-Z]|[,./;'[\]\\\-=`])$/.test(key)) return undefined;
  return { mods, key, combo: [...mods, key].join('+') };
}

/** What the keys type in a command line; undefined when that can't be said. */
export function typedBy({ mods, key }: KeyCombo): string | undefined {
  if (mods.some((mod) => mod !== 'shift')) return undefined;
  if (key === 'return') return '\n';
  const character = NAMED_CHARACTERS[key] ?? (key.length === 1 ? key : undefined);
  if (mods.length === 0 || key === 'space') return character;
  // What Shift makes of the others depends on the keyboard.
  return /^[a-z]$/.test(key) ? key.toUpperCase() : undefined;
}
