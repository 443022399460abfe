import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { getLang, isLang, type Lang, langForLocale, parsePack, setLang, setPack } from '@lumivane/core/i18n';

export const choiceFile = (data: string) => join(data, 'lang.json');
export const packFolder = (data: string) => join(data, 'languages');
export const packFile = (data: string, lang: Lang) => join(packFolder(data), `${lang}.json`);

/** The packs that came with the application. */
const ownPacks = fileURLToPath(new URL('../../../dist/pages/download/languages', import.meta.url));

const changedAt = (file: string): number => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;

/** Takes a language's texts, where there are any: a downloaded pack may be older than the application. */
function loadPack(data: string, lang: Lang): void {
  if (lang === 'zh' || lang === 'en') return;
  const [downloaded, own] = [packFile(data, lang), join(ownPacks, `${lang}.json`)];
  const files = changedAt(own) > changedAt(downloaded) ? [own, downloaded] : [downloaded, own];
  setPack(lang, null);
  for (const file of files) {
    try {
      setPack(lang, parsePack(readFileSync(file, 'utf8')));
      return;
    } catch {
      // The other one may be whole.
    }
  }
}

export function useLang(data: string, lang: Lang): void {
  loadPack(data, lang);
  setLang(lang);
}

/** What `say` gives in another language than this process speaks, such as for a phone. */
export function saidIn(data: string, lang: Lang, say: () => string): string {
  const own = getLang();
  if (lang === own) return say();
  useLang(data, lang);
  try {
    return say();
  } finally {
    setLang(own);
    setPack(lang, null);
  }
}

/** The language that `lang.json` names: null when it names none of ours, undefined when it cannot be read. */
function chosen(data: string): Lang | null | undefined {
  try {
    const record: unknown = JSON.parse(readFileSync(choiceFile(data), 'utf8'));
    const lang = (record as { lang?: unknown } | null)?.lang;
    return isLang(lang) ? lang : null;
  } catch {
    return undefined;
  }
}

export function useChosenLang(data: string): void {
  const lang = chosen(data);
  if (lang) useLang(data, lang);
}

/** The first language of a process: the chosen one, on a first start that of the system. */
export function useFirstLang(data: string, systemLocales: () => string[]): void {
  const lang = chosen(data);
  if (lang) useLang(data, lang);
  if (lang !== undefined) return;
  try {
    const [first] = systemLocales();
    if (first) useLang(data, langForLocale(first));
  } catch {}
}
