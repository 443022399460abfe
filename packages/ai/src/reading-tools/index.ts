export { applyProposals, draftLibrary, fingerprint, type Outcome, subtreeCards } from './apply.ts';
export { cardAttachment, cardLabel, cardsAsText, cardsLabel, clipAtBoundary } from './card-context.ts';
export { readingToolDefs } from './declarations.ts';
export { readingIntro, readingRelations, readingSources } from './prompt.ts';
export type * from './proposals.ts';
