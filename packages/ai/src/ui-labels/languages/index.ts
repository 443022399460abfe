import { GERMAN } from './de.ts';
import { ENGLISH } from './en.ts';
import { SPANISH } from './es.ts';
import { EVERYDAY } from './everyday.ts';
import { FRENCH } from './fr.ts';
import { ITALIAN } from './it.ts';
import { JAPANESE } from './ja.ts';
import { KOREAN } from './ko.ts';
import { OTHERS } from './others.ts';
import { PORTUGUESE } from './pt.ts';
import { RUSSIAN } from './ru.ts';
import { CHOICES, EVERYWHERE, OWN_WORDS, SIGNS } from './signs.ts';
import type { Language } from './words.ts';
import { CHINESE } from './zh.ts';

export type { Language, Meaning } from './words.ts';

export const LANGUAGES: readonly Language[] = [
  ...[CHINESE, ENGLISH, GERMAN, SPANISH, FRENCH, ITALIAN, JAPANESE, KOREAN, PORTUGUESE, RUSSIAN],
  ...EVERYDAY,
  ...OTHERS,
  SIGNS,
  OWN_WORDS,
  EVERYWHERE,
  CHOICES,
];
