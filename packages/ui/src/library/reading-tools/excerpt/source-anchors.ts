import { type Card, type CardAnchor, cardKey } from '@lumivane/core/formats';

export interface SourceAnchor {
  /** Key of the card. */
  card: string;
  color?: string;
  anchor: CardAnchor;
  excerpt?: string;
}

/** Every place in a source that the set's cards were made from, also those of excerpts that were joined into one. */
export function sourceAnchors(cards: Iterable<Card>, set: string, source: string): SourceAnchor[] {
  const found: SourceAnchor[] = [];
  for (const card of cards) {
    if (card.set !== set) continue;
    for (const part of [card, ...(card.parts ?? [])])
      if (part.source === source && part.anchor)
        found.push({ card: cardKey(card), color: card.color, anchor: part.anchor, excerpt: part.excerpt });
  }
  return found;
}
