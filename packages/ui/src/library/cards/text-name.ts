import { type Card, type CardPart, cardKey } from '@lumivane/core/formats';
import { followPart } from '@lumivane/core/library';
import type { CardText } from './change-card.ts';

interface NamedParts {
  parts: readonly CardPart[];
  names: readonly number[];
}

/** The merged parts that each card had when they were last asked for. */
const latest = new Map<string, NamedParts>();
let lastName = 0;

/** A name for one of a card's texts. That of a merged part stays the same when an earlier one is split off. */
export function textName(card: Card, text: CardText): CardText {
  if (typeof text !== 'number') return text;
  const { parts = [] } = card;
  let named = latest.get(cardKey(card));
  if (named?.parts !== parts) {
    const former = named ?? { parts: [], names: [] };
    const kept = new Map(former.parts.map((_, at) => [followPart(former.parts, at, parts), former.names[at]]));
    named = { parts, names: parts.map((_, at) => kept.get(at) ?? ++lastName) };
    latest.set(cardKey(card), named);
  }
  return named.names[text] ?? text;
}
