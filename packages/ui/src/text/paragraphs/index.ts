/*
 * Translations beside the paragraphs of a document. This also runs inside web pages, so it needs only the DOM.
 */
export { type ParagraphItem, type ParagraphResult, translateInPlace } from './in-place.ts';
export { isInTargetLanguage, languageName } from './languages.ts';
export { standInFor } from './paragraph.ts';
