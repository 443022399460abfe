import type { Lang } from './languages.ts';
import { getLang } from './translate.ts';

/** What stands on keyboards in place of the English words. */
const NAMES: Partial<Record<Lang, Readonly<Record<string, string>>>> = {
  de: { Ctrl: 'Strg', Shift: 'Umschalt', Delete: 'Entf', Backspace: 'Rücktaste' },
  es: { Shift: 'Mayús', Delete: 'Supr', Backspace: 'Retroceso' },
  fr: { Enter: 'Entrée', Esc: 'Échap', Shift: 'Maj', Delete: 'Suppr', Backspace: 'Retour arrière' },
  it: { Enter: 'Invio', Shift: 'Maiusc', Delete: 'Canc' },
};

let signs: Readonly<Record<string, string>> = {};
/** Tells what stands on the keys of this computer's keyboard where an American one has these signs. */
export function setKeySigns(names: Readonly<Record<string, string>>): void {
  signs = names;
}

/** A key as it is called where the interface language is spoken. Macs have signs for these keys instead. */
export const keyName = (name: string): string => NAMES[getLang()]?.[name] ?? signs[name] ?? name;
