/** The interface languages: Chinese is the source, English built in, every other one a language pack. */
export const LANGS = [
  { id: 'zh', name: '简体中文', bcp47: 'zh-CN' },
  { id: 'en', name: 'English', bcp47: 'en' },
  { id: 'ja', name: '日本語', bcp47: 'ja' },
  { id: 'ko', name: '한국어', bcp47: 'ko' },
  { id: 'es', name: 'Español', bcp47: 'es' },
  { id: 'fr', name: 'Français', bcp47: 'fr' },
  { id: 'de', name: 'Deutsch', bcp47: 'de' },
  { id: 'pt', name: 'Português', bcp47: 'pt' },
  { id: 'it', name: 'Italiano', bcp47: 'it' },
  { id: 'ru', name: 'Русский', bcp47: 'ru' },
] as const;

export type Lang = (typeof LANGS)[number]['id'];

export const isLang = (id: unknown): id is Lang => LANGS.some((lang) => lang.id === id);

/** The interface language for a system language tag such as `zh-Hans-CN`; English when none fits. */
export function langForLocale(tag: string): Lang {
  const id = tag.toLowerCase().split(/[-_.]/)[0];
  return isLang(id) ? id : 'en';
}
