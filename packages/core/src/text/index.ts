export { cleanTranslation } from './clean-translation.ts';
export { decodeText, encodingOf, type TextEncoding } from './decode.ts';
export { type DetectedLang, detectLang, type LangGuess } from './detect-lang.ts';
export { mergeTexts } from './merge-texts.ts';
