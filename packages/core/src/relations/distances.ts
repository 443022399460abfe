import { type CardLibrary, relationGraph } from './graph.ts';

export interface DistanceEntry {
  dist: number;
  /** The card it was reached from. */
  via?: string;
  /** The kind of the last step; `card` for a relation card without one. */
  kind?: string;
}

/** How far the allowed cards are from a card along relations. */
export function relationDistances(
  library: CardLibrary,
  start: string,
  max: number,
  allowed: ReadonlySet<string>,
): Map<string, DistanceEntry> {
  const graph = relationGraph(library);
  const found = new Map<string, DistanceEntry>([[start, { dist: 0 }]]);
  // A map visits what is added to it on the way, so it is the queue as well.
  for (const [via, { dist }] of found) {
    if (dist + 1 > max) break;
    const reach = (card: string, kind: string) => {
      if (allowed.has(card) && !found.has(card)) found.set(card, { dist: dist + 1, via, kind });
    };
    for (const relation of graph.relationsOf(via)) reach(relation.to, graph.kindOf(relation) ?? 'card');
    if (!library.card(via)?.relation) continue;
    for (const { from, to } of graph.endsOf(via)) {
      reach(from, 'card');
      reach(to, 'card');
    }
  }
  return found;
}
