/*
 * Gathers the word tables of the separate language modules into one list for the label code. The
 * Record over Lang makes a missing interface language a type error, while tables outside Lang are
 * simply appended.
 */
import type { Lang } from '@lumivane/core/i18n';
import { GERMAN } from './de.ts';
import { ENGLISH } from './en.ts';
import { SPANISH } from './es.ts';
import { FRENCH } from './fr.ts';
import { ITALIAN } from './it.ts';
import { JAPANESE } from './ja.ts';
import { KOREAN } from './ko.ts';
import { OTHERS } from './others.ts';
import { PORTUGUESE } from './pt.ts';
import { RUSSIAN } from './ru.ts';
import { CHOICES, EVERYWHERE, SIGNS } from './signs.ts';
import type { Language } from './words.ts';
import { CHINESE } from './zh.ts';

export { ICONS } from './signs.ts';
export type { Language, Meaning } from './words.ts';
export { ENGLISH };

/** Every language of the interface needs its words here, or agents would ask before each button in it. */
const SPOKEN: Readonly<Record<Lang, Language>> = {
  zh: CHINESE,
  en: ENGLISH,
  de: GERMAN,
  es: SPANISH,
  fr: FRENCH,
  it: ITALIAN,
  ja: JAPANESE,
  ko: KOREAN,
  pt: PORTUGUESE,
  ru: RUSSIAN,
};

/**
 * Object.values keeps the key order of SPOKEN, so Chinese comes first, then the other interface
 * languages, then OTHERS, and the three tables from signs.ts close the list.
 */
export const LANGUAGES: readonly Language[] = [...Object.values(SPOKEN), ...OTHERS, SIGNS, EVERYWHERE, CHOICES];
