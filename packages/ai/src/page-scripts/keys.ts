/*
 * Turns a key as a model writes it into one fixed spelling, explains refusals, and writes keys out
 * for display. `parseKey` looks the parts up in two tables and gives a `Chord` or undefined.
 * `refusedKey` parses for itself and also turns down pasting, which `parseKey` lets through, so a
 * caller that only parses still gets a chord for Ctrl+V. `keyName` goes the other way, and
 * `parseKey` can read its output for any chord it made.
 */
import type { KeyMod } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';

/**
 * From `parseKey`, a letter or digit comes with at least one modifier other than Shift; a named
 * key may come with none.
 */
export interface Chord {
  /** A value of `KEYS`, or one lower-case letter or digit. */
  key: string;
  /**
   * Without duplicates, in the order first written; empty for a plain key.
   */
  mods: KeyMod[];
}

/**
 * Apart from the others because each gets a second entry in `KEYS`: both "up" and "arrowup" lead
 * to 'Up'.
 */
const ARROWS = ['Down', 'Up', 'Left', 'Right'];
const OTHERS = ['Enter', 'Escape', 'Tab', 'PageDown', 'PageUp', 'Home', 'End', 'Backspace', 'Delete', 'Space'];

/** By lower-case name without blanks. */
export const KEYS: ReadonlyMap<string, string> = new Map([
  ...[...ARROWS, ...OTHERS].map((key) => [key.toLowerCase(), key] as const),
  ...ARROWS.map((key) => [`arrow${key.toLowerCase()}`, key] as const),
  ...Object.entries({ return: 'Enter', esc: 'Escape', del: 'Delete' }),
]);

/**
 * A Map and not a plain object, so a word like "constructor" finds nothing instead of an inherited
 * property.
 */
const MODIFIERS = new Map(
  Object.entries<KeyMod>({
    ...{ shift: 'shift', ctrl: 'control', control: 'control', alt: 'alt', option: 'alt' },
    ...{ meta: 'meta', cmd: 'meta', command: 'meta' },
  }),
);
/**
 * Each of these names in lower case is also a key of `MODIFIERS`, which lets shown text be parsed
 * again.
 */
const MODIFIER_NAMES: Record<KeyMod, string> = { shift: 'Shift', control: 'Ctrl', alt: 'Alt', meta: 'Meta' };

/** Reads "Enter" or "Ctrl+A". What would only type a character is no key press. */
export function parseKey(value: unknown): Chord | undefined {
  // Null and undefined become empty text, which matches no key further down. Blanks go too, so
  // "Page Down" works, and the space bar must be written as Space.
  const text = String(value ?? '').replace(/\s/g, '');
  if (text.length > 40) return undefined;
  const names = text.toLowerCase().split('+');
  // `split` gives at least one part, so there is always something to pop. What stays in `names` is
  // the modifiers alone.
  const last = names.pop()!;
  // Passes when no modifier is given. "Ctrl++" fails here, since it leaves an empty part. The
  // lookup in the next step relies on this check.
  if (!names.every((name) => MODIFIERS.has(name))) return undefined;
  // Duplicates are dropped after the lookup, so "Ctrl+Control+A" gives a single 'control'.
  const mods = [...new Set(names.map((name) => MODIFIERS.get(name)!))];
  // "a" and "Shift+A" give undefined, while "Ctrl+Shift+A" gives 'a' with both modifiers. Named
  // keys pass with or without them.
  const key = KEYS.get(last) ?? (/^[a-z\d]$/.test(last) && mods.some((mod) => mod !== 'shift') ? last : undefined);
  return key ? { key, mods } : undefined;
}

/** Why an agent can't press this on a bot's screen, for the model. */
export function refusedKey(given: string): string | undefined {
  const chord = parseKey(given);
  // Cut to 40 characters so that overlong input doesn't fill the message.
  const shown = given.slice(0, 40);
  if (!chord)
    return mt(
      `不支持这个键：${shown}。能按：Enter、Escape、Tab、方向键、PageDown、PageUp、Home、End、Backspace、Delete、Space；组合键写成 Shift+Tab、Ctrl+A 这样（字母、数字要带 Ctrl / Alt / Meta）`,
      `Unsupported key: ${shown}. Available keys: Enter, Escape, Tab, arrow keys, PageDown, PageUp, Home, End, Backspace, Delete, Space; write combinations like Shift+Tab or Ctrl+A (letters and digits need Ctrl / Alt / Meta)`,
    );
  // `parseKey` has already lower-cased the letter and merged "cmd" into 'meta', so Cmd+V and
  // Ctrl+Shift+V are caught as well. Shift+Insert fails earlier, as Insert is not in `KEYS`.
  if (chord.key === 'v' && (chord.mods.includes('control') || chord.mods.includes('meta')))
    return mt(
      '粘贴贴的是这台电脑剪贴板里的东西：不能按。要往输入框里填字用 browser_type',
      'Paste would insert what is on this computer’s clipboard, so it is not allowed. To put text into a field, use browser_type',
    );
  // Undefined means that the key may be pressed.
  return undefined;
}

/**
 * Keeps the order of `mods`: 'a' with control and shift becomes "Ctrl+Shift+A", and 'Tab' alone
 * stays "Tab".
 */
export const keyName = (key: string, mods: readonly KeyMod[] = []): string =>
  [...mods.map((mod) => MODIFIER_NAMES[mod]), key.length === 1 ? key.toUpperCase() : key].join('+');
