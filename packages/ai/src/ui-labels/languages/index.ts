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

export const LANGUAGES: readonly Language[] = [
  ...[CHINESE, ENGLISH, GERMAN, SPANISH, FRENCH, ITALIAN, JAPANESE, KOREAN, PORTUGUESE, RUSSIAN],
  ...OTHERS,
  SIGNS,
  EVERYWHERE,
  CHOICES,
];
