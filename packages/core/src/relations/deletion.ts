import { cardKey } from '../formats/index.ts';
import { type CardLibrary, relationGraph } from './graph.ts';

/** What deleting a card drags along. */
export interface DeletionImpact {
  gone: string;
  /** Cards that are left without what they depend on. */
  dangling: string[];
  /** Cards linked to those that go, which stay. */
  safe: string[];
}

export function deletionImpact(library: CardLibrary, card: string): DeletionImpact {
  const graph = relationGraph(library);
  const exists = (key: string) => library.card(key) !== undefined;
  const relationCards = library
    .allCards()
    .filter((other) => other.relation)
    .map(cardKey)
    .map((key) => ({ key, ends: graph.endsOf(key) }))
    .filter(({ ends }) => ends.length > 0);

  const doomed = new Set([card]);
  for (let size = 0; size < doomed.size; ) {
    size = doomed.size;
    // A set also visits what is added to it on the way.
    for (const key of doomed) for (const other of graph.dependentsOf(key)) if (exists(other)) doomed.add(other);
    for (const { key, ends } of relationCards) {
      if (ends.every(({ from, to }) => doomed.has(from) || doomed.has(to))) doomed.add(key);
    }
  }

  const linked = new Set([...doomed].flatMap((key) => graph.relationsOf(key).map(({ to }) => to)));
  return {
    gone: card,
    dangling: [...doomed].slice(1),
    safe: [...linked].filter((key) => !doomed.has(key) && exists(key)),
  };
}
