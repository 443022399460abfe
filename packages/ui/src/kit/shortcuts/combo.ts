/** Whether this computer has the Command key and writes keys as glyphs. */
export const isMac = (): boolean => document.documentElement.dataset.os === 'mac';

type KeyPress = Pick<KeyboardEvent, 'code' | 'key' | 'shiftKey' | 'altKey' | 'ctrlKey' | 'metaKey'>;

const SIGNS: Readonly<Record<string, string>> = {
  Minus: '-',
  NumpadSubtract: '-',
  Equal: '=',
  NumpadAdd: '=',
  Backslash: '\\',
  Comma: ',',
  Period: '.',
  Slash: '/',
  Semicolon: ';',
  Quote: "'",
  BracketLeft: '[',
  BracketRight: ']',
  Backquote: '`',
  NumpadEnter: 'Enter',
  Delete: 'Backspace',
};

/** Names the physical key, so that neither input methods nor typed symbols change it. */
export function keyName({ code, key }: Pick<KeyPress, 'code' | 'key'>): string {
  if (!code) return key.length === 1 ? key.toUpperCase() : key;
  return SIGNS[code] ?? /^(?:Key([A-Z])|(?:Digit|Numpad)(\d))$/.exec(code)?.slice(1).find(Boolean) ?? code;
}

const MODIFIERS = ['Shift', 'Control', 'Alt', 'Meta', 'AltGraph'];

/** The binding that a key press stands for, such as `Shift+Mod+Z`; empty for a modifier alone. */
export function comboOf(event: KeyPress): string {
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

const ORDER = ['Shift', 'Alt', 'Mod', 'Ctrl', 'Meta'];

/** The binding as `comboOf` writes it, for comparing: outside macOS `Ctrl` and `Mod` are the same key. */
export function sameForm(binding: string): string {
  const parts = binding.split('+');
  const key = parts.pop() as string;
  const held = new Set(parts.map((name) => (name === 'Ctrl' && !isMac() ? 'Mod' : name)));
  return [...ORDER.filter((name) => held.has(name)), key].join('+');
}
