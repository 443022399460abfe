import type { KeyMod } from '@lumivane/core/channels';

export interface Chord {
  /** A value of `KEYS`, or one lower-case letter or digit. */
  key: string;
  mods: KeyMod[];
}

const ARROWS = ['Down', 'Up', 'Left', 'Right'];
const OTHERS = ['Enter', 'Escape', 'Tab', 'PageDown', 'PageUp', 'Home', 'End', 'Backspace', 'Delete', 'Space'];

/** By lower-case name without blanks. */
export const KEYS: ReadonlyMap<string, string> = new Map([
  ...[...ARROWS, ...OTHERS].map((key) => [key.toLowerCase(), key] as const),
  ...ARROWS.map((key) => [`arrow${key.toLowerCase()}`, key] as const),
  ...Object.entries({ return: 'Enter', esc: 'Escape', del: 'Delete' }),
]);

const MODIFIERS = new Map(
  Object.entries<KeyMod>({
    ...{ shift: 'shift', ctrl: 'control', control: 'control', alt: 'alt', option: 'alt' },
    ...{ meta: 'meta', cmd: 'meta', command: 'meta' },
  }),
);
const MODIFIER_NAMES: Record<KeyMod, string> = { shift: 'Shift', control: 'Ctrl', alt: 'Alt', meta: 'Meta' };

/** Reads "Enter" or "Ctrl+A". What would only type a character is no key press. */
export function parseKey(value: unknown): Chord | undefined {
  const text = String(value ?? '').replace(/\s/g, '');
  if (text.length > 40) return undefined;
  const names = text.toLowerCase().split('+');
  const last = names.pop()!;
  if (!names.every((name) => MODIFIERS.has(name))) return undefined;
  const mods = [...new Set(names.map((name) => MODIFIERS.get(name)!))];
  const key = KEYS.get(last) ?? (/^[a-z\d]$/.test(last) && mods.some((mod) => mod !== 'shift') ? last : undefined);
  return key ? { key, mods } : undefined;
}

export const keyName = (key: string, mods: readonly KeyMod[] = []): string =>
  [...mods.map((mod) => MODIFIER_NAMES[mod]), key.length === 1 ? key.toUpperCase() : key].join('+');
