import {
  type Dictionary,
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
/** Before a language's id, the build of the interface that its pack was kept for. */
const buildPrefix = 'kq:pack-build:';
const build: string = import.meta.env.LUMIVANE_BUILD ?? '';

/** Where the packs of this build lie, beside its pages. */
export const ownPacks = (): string => new URL('download/languages/', document.baseURI).href;

function readPack(lang: Lang) {
  try {
    const json = localStorage.getItem(packPrefix + lang);
    return json === null ? null : parsePack(json);
  } catch {
    return null;
  }
}

/** The pack that came with the application, for which the page waits. */
function ownPack(lang: Lang): Dictionary | null {
  const request = new XMLHttpRequest();
  request.open('GET', `${ownPacks()}${lang}.json`, false);
  request.send();
  if (request.status !== 200) return null;
  const pack = parsePack(request.responseText);
  try {
    keepPagePack(lang, request.responseText);
  } catch {
    // Without room for it, the next start waits again.
  }
  return pack;
}

/** The texts of a language that is not built in; at the first start and after an update those of this build. */
function currentPack(lang: Lang): Dictionary | null {
  if (lang === 'zh' || lang === 'en') return null;
  try {
    return (localStorage.getItem(buildPrefix + lang) === build ? null : ownPack(lang)) ?? readPack(lang);
  } catch {
    return readPack(lang);
  }
}

/**
 * Settles the interface language of this page, before anything is drawn. On the very first launch it is the one that
 * the browser prefers; in a window of the application that is the main process's own.
 */
export function startPageLanguage(preferred: readonly string[] = navigator.languages): void {
  const first = chosen.get() === '';
  const wanted = chosen.get() || langForLocale(preferred[0] ?? 'en');
  const pack = currentPack(wanted);
  const lang = first && !pack && wanted !== 'zh' ? 'en' : wanted;
  setFirstLaunch(first);
  setPack(lang, pack);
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
  localStorage.setItem(buildPrefix + lang, build);
}

export const dropPagePack = (lang: Lang): void => localStorage.removeItem(packPrefix + lang);

/** Languages whose downloaded pack is at hand. */
export const keptPagePacks = (): Lang[] =>
  Object.keys(localStorage)
    .filter((key) => key.startsWith(packPrefix))
    .map((key) => key.slice(packPrefix.length))
    .filter(isLang);
