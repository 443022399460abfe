import type { Rights } from './rights.ts';

export interface LanguageRequests {
  /** False when the user wants no restart, and so keeps the language. */
  'i18n:set': (lang: string, restart?: boolean) => boolean;
  'i18n:savePack': (lang: string, json: string) => void;
  'i18n:deletePack': (lang: string) => void;
}

export const rights: Rights<LanguageRequests> = {
  'i18n:set': 'never',
  'i18n:savePack': 'never',
  'i18n:deletePack': 'never',
};
