import { type Card, cardKey } from '@lumivane/core/formats';

/** By conversation and card: the card as the model read it, then as it has proposed it since. */
const known = new Map<string, Map<string, Card[]>>();

const WRITTEN = ['title', 'excerpt', 'note', 'tags', 'parts'] as const;

function cardsOf(key: string): Map<string, Card[]> {
  if (!known.has(key)) known.set(key, new Map());
  return known.get(key)!;
}

export function noteKnownCards(key: string, cards: readonly Card[]): void {
  for (const card of cards) cardsOf(key).set(cardKey(card), [card]);
}

export function noteProposedCard(key: string, before: Card, after: Card): void {
  cardsOf(key).set(cardKey(after), [...(cardsOf(key).get(cardKey(after)) ?? [before]), after]);
}

/** The card without what others wrote since the model read it, so that a proposal can't overwrite that unseen. */
export function asKnown(key: string, card: Card): Card {
  const versions = known.get(key)?.get(cardKey(card));
  if (!versions) return card;
  const isKnown = (field: (typeof WRITTEN)[number]) =>
    versions.some((version) => JSON.stringify(version[field]) === JSON.stringify(card[field]));
  return {
    ...card,
    ...Object.fromEntries(WRITTEN.filter((field) => !isKnown(field)).map((field) => [field, versions[0]![field]])),
  };
}

export const forgetKnownCards = (key: string): void => void known.delete(key);
