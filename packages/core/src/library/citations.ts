import type { Card } from '../formats/index.ts';

/** The card with its sources under their new paths, or null when it was cut from none of them. */
export function withMovedSources(card: Card, moved: ReadonlyMap<string, string>): Card | null {
  const isMoved = ({ source }: { source?: string }) => source !== undefined && moved.has(source);
  const follow = <Place extends { source?: string }>(place: Place): Place =>
    isMoved(place) ? { ...place, source: moved.get(place.source!) } : place;
  if (![card, ...(card.parts ?? [])].some(isMoved)) return null;
  return { ...follow(card), ...(card.parts && { parts: card.parts.map(follow) }) };
}
