export { normalizeCardRef, resolveCard, resolveNodeRef } from './card-lookups.ts';
export { asKnown, forgetKnownCards, knownBy, noteKnownCard, noteProposedCard, recallCards } from './known-cards.ts';
export { type Args, holdPictures, library } from './library.ts';
export { readingSourceRef, resolveMapRef, resolveSetRef } from './lookups.ts';
export {
  applyPartExcerpts,
  excerptOf,
  parsePlace,
  placedFields,
  placeMoreQuotes,
  placementReport,
  placeQuote,
  placeStatusText,
} from './quotes.ts';
export { readMeant } from './read-meant.ts';
export { runLibraryTool } from './run.ts';
export { cardBrief, cardDetailText, mapOutlineText, placeLabel, splitViewLine } from './texts.ts';
export { type CardSpec, changedFields, parseSpecs } from './tools/cards.ts';
export { readSource } from './tools/reading.ts';
export { findCardsText } from './tools/searching.ts';
export { countArg, lines, listed, requiredArg, requiredList, textArg } from './wording.ts';
