const modifiers: Record<string, string> = { '⌘': 'Ctrl', '⌃': 'Ctrl', '⌥': 'Alt', '⇧': 'Shift' };
const keys: Record<string, string> = { '↩': 'Enter', '⌫': 'Backspace', '⇥': 'Tab', '⎋': 'Esc' };
const order = ['Ctrl', 'Alt', 'Shift'];

const shortcut = /([⌃⌥⇧⌘]+)(Enter|Esc|Tab|Space|Delete|Backspace|[↩⌫⇥⎋A-Za-z0-9`\-=[\];',./\\↑↓←→])?/g;

/** The text with its macOS shortcut glyphs written as key names, for Windows and Linux. */
export function glyphShortcuts(text: string): string {
  return text.replace(shortcut, (_, glyphs: string, key?: string) => {
    const held = new Set([...glyphs].map((glyph) => modifiers[glyph]));
    const names = order.filter((name) => held.has(name));
    if (key) names.push(keys[key] ?? (key.length === 1 ? key.toUpperCase() : key));
    return names.join('+');
  });
}
