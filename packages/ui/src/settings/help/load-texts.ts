import type { Lang } from '@lumivane/core/i18n';
import { packFile } from '../general/language-packs.ts';

export type HelpTexts = { guide: string; sync: string };

const isTexts = (texts: unknown): texts is HelpTexts =>
  typeof texts === 'object' &&
  texts !== null &&
  ['guide', 'sync'].every((id) => typeof (texts as Record<string, unknown>)[id] === 'string');

/** The help in a downloaded language, from where its pack came; null for the languages that are built in. */
export async function loadHelpTexts(lang: Lang): Promise<HelpTexts | null> {
  if (lang === 'zh' || lang === 'en') return null;
  const texts: unknown = await (await packFile(`help.${lang}.json`)).json();
  return isTexts(texts) ? texts : null;
}
