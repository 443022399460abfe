export { findPassageInDoc, findQuoteInDoc, type QuoteInSection, readableText } from './in-document.ts';
export { type Match, matchQuote } from './match.ts';
export { cleanQuote, type Normalised, normalise, SHORTEST_QUOTE } from './normalise.ts';
