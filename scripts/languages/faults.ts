import type { Texts } from './packs.ts';

const PLACEHOLDER = /\{(\w+)(?:\|([^{}]*))?\}/g;
/** How many forms of a word a translation gives for a number: others have two. */
const FORMS: Record<string, number> = { ru: 3, ja: 0, ko: 0 };

/** What the placeholders of a translation have against them; nothing when they are right. */
export function placeholderFault(lang: string, source: string, translation: string): string | undefined {
  const plain = (text: string) => {
    const names = [...text.matchAll(PLACEHOLDER)].filter(([, , forms]) => forms === undefined).map(([, name]) => name);
    return [...new Set(names)].sort();
  };
  const loose = (text: string) => text.replaceAll(PLACEHOLDER, '').replaceAll(/[^{}]/g, '');
  if (loose(source) !== loose(translation)) return 'has a placeholder inside another, or one that is not closed';
  const [wanted, given] = [plain(source), plain(translation)];
  if (wanted.join() !== given.join())
    return `has ${given.map((name) => `{${name}}`).join(' ') || 'no placeholder'} in place of ${wanted.map((name) => `{${name}}`).join(' ') || 'none'}`;
  for (const [whole, name = '', forms] of translation.matchAll(PLACEHOLDER)) {
    if (forms === undefined) continue;
    if (!wanted.includes(name)) return `counts by {${name}}, which the text doesn't have`;
    const count = FORMS[lang] ?? 2;
    if (forms.split('|').length !== count)
      return count ? `needs ${count} forms in ${whole}` : `needs no forms for numbers: ${whole}`;
  }
  return undefined;
}

/** What is wrong in a language's texts: placeholders that differ, and keys that the application no longer has. */
export function packFaults(lang: string, english: Map<string, Texts>, pack: Map<string, Texts>): string[] {
  return [...pack].flatMap(([feature, texts]) =>
    Object.entries(texts).flatMap(([key, translation]) => {
      const place = `${lang}/${feature}.json: ${JSON.stringify(key)}`;
      if (!Object.hasOwn(english.get(feature) ?? {}, key)) return `${place} is no text of this feature`;
      const fault = placeholderFault(lang, key, translation);
      return fault ? `${place} ${fault}` : [];
    }),
  );
}

/** Whether a translation is so much longer than the English text that it may not fit where that does. */
export const isLong = (english: string, translation: string): boolean => translation.length > english.length * 1.6 + 8;
