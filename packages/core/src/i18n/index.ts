export { loadEnglish } from '#english';
export {
  filledKeyPatterns,
  fromEnglish,
  hearSources,
  inOwnLanguage,
  partsInOwnLanguage,
  retold,
  sourceOfParts,
  sourceText,
  withSource,
} from './filled.ts';
export { glyphShortcuts, keepKeyGlyphs } from './glyphs.ts';
export { keyName, setKeySigns } from './key-names.ts';
export { isLang, LANGS, type Lang, langForLocale } from './languages.ts';
export { decimalText, percentText, typedNumber } from './numbers.ts';
export {
  clockStyle,
  type Dictionary,
  getLang,
  isFirstLaunch,
  langTag,
  mt,
  parsePack,
  setFirstLaunch,
  setLang,
  setPack,
  translated,
  tx,
  webLanguages,
} from './translate.ts';

/** Name of this release, shown as the application's version in the about panel. */
export const CODENAME = 'Daybreak';
