export { isInTargetLanguage, languageName } from '../paragraphs/index.ts';
export {
  getTrSettings,
  onTrSettings,
  patchTrSettings,
  type TrSettings,
  targetLanguage,
  useTrSettings,
} from './settings.ts';
export { HoverRow, type MenuPlace, TranslateMenu } from './TranslateMenu.tsx';
export { TranslateSplitButton } from './TranslateSplitButton.tsx';
export {
  failureText,
  reportFailure,
  type TranslationItem,
  type TranslationResult,
  translateItems,
} from './translate-items.ts';
