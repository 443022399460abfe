import { keyName, type PressedKey } from '@lumivane/core/shortcuts';

/** Whether this computer has the Command key and writes keys as glyphs. */
export const isMac = (): boolean => document.documentElement.dataset.os === 'mac';

const MODIFIERS = ['Shift', 'Control', 'Alt', 'Meta', 'AltGraph'];

/** The binding that a key press stands for, such as `Shift+Mod+Z`; empty for a modifier alone. */
export function comboOf(event: PressedKey): string {
  if (MODIFIERS.includes(event.key)) return '';
  const mac = isMac();
  const held = [
    event.shiftKey && 'Shift',
    event.altKey && 'Alt',
    (mac ? event.metaKey : event.ctrlKey) && 'Mod',
    mac && event.ctrlKey && 'Ctrl',
    !mac && event.metaKey && 'Meta',
  ];
  return [...held.filter(Boolean), keyName(event)].join('+');
}

/** The key press as an American keyboard would report it: for keys that belong beside those that play notes. */
export const placeOf = ({ code, shiftKey, altKey, ctrlKey, metaKey }: PressedKey): PressedKey => ({
  ...{ code, key: '', shiftKey, altKey, ctrlKey, metaKey },
});

const ORDER = ['Shift', 'Alt', 'Mod', 'Ctrl', 'Meta'];

/** The binding as `comboOf` writes it, for comparing: outside macOS `Ctrl` and `Mod` are the same key. */
export function sameForm(binding: string): string {
  const parts = binding.split('+');
  const key = parts.pop() as string;
  const held = new Set(parts.map((name) => (name === 'Ctrl' && !isMac() ? 'Mod' : name)));
  return [...ORDER.filter((name) => held.has(name)), key].join('+');
}
