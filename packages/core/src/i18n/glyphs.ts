import { keyName } from './key-names.ts';

const modifiers: Record<string, string> = { '⌘': 'Ctrl', '⌃': 'Ctrl', '⌥': 'Alt', '⇧': 'Shift' };
const keys: Record<string, string> = { '↩': 'Enter', '⌫': 'Backspace', '⇥': 'Tab', '⎋': 'Esc' };
const order = ['Ctrl', 'Alt', 'Shift'];

const shortcut = /([⌃⌥⇧⌘]+)(Enter|Esc|Tab|Space|Delete|Backspace|[↩⌫⇥⎋A-Za-z0-9`\-=[\]'/\\↑↓←→]|[;,.](?!\s))?/g;

let asWritten = false;
/** Leaves shortcut glyphs as they are: the keyboard in use has them. */
export function keepKeyGlyphs(keep: boolean): void {
  asWritten = keep;
}

/** The text with its macOS shortcut glyphs written as key names, except on macOS. */
export function glyphShortcuts(text: string): string {
  if (asWritten) return text;
  return text.replace(shortcut, (_, glyphs: string, key?: string) => {
    const held = new Set([...glyphs].map((glyph) => modifiers[glyph]));
    const names = order.filter((name) => held.has(name));
    if (key) names.push(keys[key] ?? (key.length === 1 ? key.toUpperCase() : key));
    return names.map(keyName).join('+');
  });
}
