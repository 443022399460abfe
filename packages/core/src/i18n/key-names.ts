import type { Lang } from './languages.ts';
import { getLang } from './translate.ts';

/** What stands on keyboards in place of the English words. */
const NAMES: Partial<Record<Lang, Readonly<Record<string, string>>>> = {
  // The signs stand on keys of their own there, where American keyboards have others.
  de: { Ctrl: 'Strg', Shift: 'Umschalt', Delete: 'Entf', Backspace: 'Rücktaste', '\\': '#', '=': '+', '[': 'Ü' },
  es: { Shift: 'Mayús', Delete: 'Supr', Backspace: 'Retroceso' },
  fr: { Enter: 'Entrée', Esc: 'Échap', Shift: 'Maj', Delete: 'Suppr', Backspace: 'Retour arrière' },
  it: { Enter: 'Invio', Shift: 'Maiusc', Delete: 'Canc' },
};

/** A key as it is called where the interface language is spoken. Macs have signs for these keys instead. */
export const keyName = (name: string): string => NAMES[getLang()]?.[name] ?? name;
