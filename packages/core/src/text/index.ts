export { cleanTranslation } from './clean-translation.ts';
export { decodeText, encodingOf, type TextEncoding } from './decode.ts';
export { type DetectedLang, detectLang, type LangGuess } from './detect-lang.ts';
export { isAtOrBelow } from './hosts.ts';
export { type DiffLine, lineDiff, lineHunks } from './line-diff.ts';
export { withoutMentions } from './mentions.ts';
export { type Hunk, matchLines, mergeText3, sideHunks } from './merge-lines.ts';
export { mergeTexts, textChanges } from './merge-texts.ts';
export { plainTerminalText, tailOf, withoutEscapes } from './terminal-text.ts';
