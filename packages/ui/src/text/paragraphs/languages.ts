import type { Lang } from '@lumivane/core/i18n';
import { type DetectedLang, detectLang } from '@lumivane/core/text';

const NAMES: Record<string, string> = {
  zh: 'Simplified Chinese',
  en: 'English',
  ja: 'Japanese',
  ko: 'Korean',
  es: 'Spanish',
  fr: 'French',
  de: 'German',
  pt: 'Portuguese',
  it: 'Italian',
  ru: 'Russian',
} satisfies Record<Lang, string>;

/** A language as it is named to a model. */
export const languageName = (lang: string): string => NAMES[lang] ?? 'English';

/** Whether there is nothing to translate in a text. */
export function isInTargetLanguage(text: string, lang: string): boolean {
  const count = (script: RegExp) => text.match(script)?.length ?? 0;
  const letters = count(/\p{L}/gu);
  if (letters === 0) return true;
  const kana = count(/[\p{Script=Hiragana}\p{Script=Katakana}]/gu);
  const hangul = count(/\p{Script=Hangul}/gu);
  if (lang === 'zh') return kana === 0 && hangul === 0 && count(/\p{Script=Han}/gu) > 0.4 * letters;
  if (lang === 'ja') return kana > 0;
  if (lang === 'ko') return hangul > 0.4 * letters;
  if (lang === 'ru') return count(/\p{Script=Cyrillic}/gu) > 0.4 * letters;
  if (count(/\p{Script=Latin}/gu) < letters / 2) return false;
  return (unknownToDetector(text) ?? detectLang(text)?.lang ?? 'en') === lang;
}

const SMALL_WORDS: Readonly<Record<Exclude<Lang, DetectedLang>, RegExp>> = {
  de: /\b(?:und|der|das|ist|nicht|eine?|mit|von|auch|wird|sich)\b/gi,
  it: /\b(?:il|che|di|della|sono|gli|nel|anche|questo)\b/gi,
  pt: /\b(?:não|uma|são|dos|das|com|em|pelo|também)\b/gi,
};

/** The language of a text in which every tenth word is one of that language's small words. */
function unknownToDetector(text: string): string | undefined {
  const least = Math.max(2, text.split(/\s+/).length / 10);
  return Object.entries(SMALL_WORDS).find(([, words]) => (text.match(words)?.length ?? 0) >= least)?.[0];
}
