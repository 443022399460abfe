export { normalizeCardRef, resolveCard, resolveNodeRef } from './card-lookups.ts';
export { readingSourceRef, resolveColor, resolveMapRef, resolveSetRef } from './lookups.ts';
export {
  applyPartExcerpts,
  excerptOf,
  type Placement,
  parsePlace,
  placedFields,
  placeMoreQuotes,
  placementReport,
  placeQuote,
  placeStatusText,
  type QuotePlace,
} from './quotes.ts';
export { runLibraryTool } from './run.ts';
export { type SourceText, withSourceText } from './source-text.ts';
export { cardBrief, cardDetailText, mapOutlineText, splitViewLine } from './texts.ts';
export { tagsArg } from './tools/cards.ts';
export { findCardsText } from './tools/searching.ts';
