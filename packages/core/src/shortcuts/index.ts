/** What a key event tells. Those that programs make may lack the codes. */
export interface PressedKey {
  code?: string;
  key: string;
  keyCode?: number;
  shiftKey?: boolean;
  altKey?: boolean;
  ctrlKey?: boolean;
  metaKey?: boolean;
}

// These also run in embedded pages, from their source text: they may use nothing but their arguments.

/**
 * Names a key by what stands on it. Digits go by their place, since French and Czech keyboards type them with Shift only, and
 * so does whatever no American keyboard has: letters of other scripts, "ü", and what Option types on a Mac.
 */
export function keyName({ code, key, keyCode = 0, shiftKey }: PressedKey): string {
  if (!code) return key.length === 1 ? key.toUpperCase() : key;
  const digit = /^(?:Digit|Numpad)(\d)$/.exec(code)?.[1];
  if (digit) return digit;
  if (/^[a-z]$/i.test(key)) return key.toUpperCase();
  // Under other scripts the system still tells the letter, also where they have a sign on its key, as Hebrew has on W.
  if (keyCode >= 65 && keyCode <= 90) return String.fromCharCode(keyCode);

  // A German keyboard types an apostrophe there with Shift, and has no other way to this shortcut.
  if (shiftKey && code === 'Backslash') return '\\';
  const signs = "-=\\,./;'[]`";
  if (key.length === 1 && !code.startsWith('Numpad')) {
    if (signs.includes(key)) return key;
    const shifted = shiftKey || key === '+' ? '_+|<>?:"{}~'.indexOf(key) : -1;
    if (shifted >= 0) return signs.charAt(shifted);
  }
  const places: Record<string, string> = {
    ...{ Minus: '-', NumpadSubtract: '-', Equal: '=', NumpadAdd: '=', Backslash: '\\', Comma: ',', Period: '.' },
    ...{ Slash: '/', Semicolon: ';', Quote: "'", BracketLeft: '[', BracketRight: ']', Backquote: '`' },
    ...{ NumpadEnter: 'Enter', Delete: 'Backspace' },
  };
  return places[code] ?? code.replace(/^Key(?=.$)/, '');
}

/**
 * Whether Option and this key write a sign on a Mac that people need: German quotes, the euro, `[` or `@`. Americans miss none
 * of those that are left out.
 */
export function writesSign({ code, key, altKey, ctrlKey, metaKey }: PressedKey, isMac: boolean): boolean {
  if (!isMac || !altKey || ctrlKey || metaKey || key.length !== 1) return false;
  return /^[!-~]$/.test(key) || (/^Digit/.test(code ?? '') && !'¡™¢∞¶'.includes(key));
}

/**
 * What stands on this computer's keys that the interface calls by the signs of an American keyboard, from each key's code and
 * the sign that it types.
 */
export function signsOnKeys(layout: Iterable<[code: string, typed: string]>): Record<string, string> {
  const keys = [...layout].filter(([code, typed]) => typed.length === 1 && !/^Numpad/.test(code));
  const typed = new Set(keys.map(([, sign]) => sign));
  const names: Record<string, string> = {};
  for (const [code, key] of keys) {
    const sign = keyName({ code, key });
    // "+" is the plainer name of a key that enlarges.
    if (!/[\p{L}\d]/u.test(sign) && !typed.has(sign) && names[sign] !== '+') names[sign] = key.toUpperCase();
  }
  return names;
}
