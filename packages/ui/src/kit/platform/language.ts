import {
  isLang,
  type Lang,
  langForLocale,
  langTag,
  parsePack,
  setFirstLaunch,
  setLang,
  setPack,
} from '@lumivane/core/i18n';
import { preference } from '../preferences/index.ts';

const chosen = preference<Lang | ''>('lang', '', (stored) => (isLang(stored) ? stored : undefined));
const packPrefix = 'kq:pack:';

function readPack(lang: Lang) {
  try {
    const json = localStorage.getItem(packPrefix + lang);
    return json === null ? null : parsePack(json);
  } catch {
    return null;
  }
}

/**
 * Settles the interface language of this page, before anything is drawn. On the very first launch it is the one that
 * the browser prefers; in a window of the application that is the main process's own.
 */
export function startPageLanguage(preferred: readonly string[] = navigator.languages): void {
  const first = chosen.get() === '';
  const lang = chosen.get() || langForLocale(preferred[0] ?? 'en');
  setFirstLaunch(first);
  setPack(lang, readPack(lang));
  setLang(lang);
  // Decides which fonts draw the signs that Chinese and Western texts share.
  document.documentElement.lang = langTag();
  if (first) chosen.set(lang);
}

/** The language that pages use from their next load on. */
export const choosePageLanguage = (lang: Lang): void => chosen.set(lang);

/** Keeps a downloaded pack for this device's pages; throws when it is none or when there is no room for it. */
export function keepPagePack(lang: Lang, json: string): void {
  parsePack(json);
  localStorage.setItem(packPrefix + lang, json);
}

export const dropPagePack = (lang: Lang): void => localStorage.removeItem(packPrefix + lang);

/** Languages whose downloaded pack is at hand. */
export const keptPagePacks = (): Lang[] =>
  Object.keys(localStorage)
    .filter((key) => key.startsWith(packPrefix))
    .map((key) => key.slice(packPrefix.length))
    .filter(isLang);
