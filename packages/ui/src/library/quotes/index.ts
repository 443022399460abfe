export { findPassageInDoc, findQuoteInDoc, readableText } from './in-document.ts';
export { type Match, matchQuote } from './match.ts';
export { cleanQuote, normalise, SHORTEST_QUOTE } from './normalise.ts';
