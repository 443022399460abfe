export { NO_AI } from './engines.ts';
export { isInTargetLanguage, languageName } from './languages.ts';
export { getTrSettings, patchTrSettings, type TrSettings, targetLanguage, useTrSettings } from './settings.ts';
export { TranslateMenu } from './TranslateMenu.tsx';
export { failureText, type TranslationItem, type TranslationResult, translateItems } from './translate-items.ts';
