import { type CardHead, cardKey } from '../formats/index.ts';
import { inverseKind, RELATION_KINDS } from './kinds.ts';

/** What these computations need of the library engine. */
export interface CardLibrary {
  card(key: string): CardHead | undefined;
  allCards(): CardHead[];
}

/** A relation as one of its cards sees it. */
export interface Relation {
  /** The other card. */
  to: string;
  /** What the other card is to this one: a built-in kind, or the key of a relation card. */
  v: string;
  /** Whether the other card holds the link. */
  back: boolean;
}

export interface Ends {
  from: string;
  to: string;
}

/** All links of the library, to be asked from either side. */
export interface RelationGraph {
  relationsOf(card: string): readonly Relation[];
  /** The pairs of cards that a relation card joins. */
  endsOf(card: string): readonly Ends[];
  /** The kind of a relation: a built-in one, or what its relation card says. */
  kindOf(relation: Relation): string | undefined;
  /** The cards that can't stand without this one. */
  dependentsOf(card: string): string[];
}

const NONE: readonly never[] = [];

const append = <T>(map: Map<string, T[]>, key: string, item: T) => {
  const list = map.get(key);
  if (list) list.push(item);
  else map.set(key, [item]);
};

export function relationGraph(library: CardLibrary): RelationGraph {
  const relations = new Map<string, Relation[]>();
  const ends = new Map<string, Ends[]>();
  for (const card of library.allCards()) {
    const from = cardKey(card);
    for (const { to, v } of card.links ?? []) {
      append(relations, from, { to, v, back: false });
      append(relations, to, { to: from, v: inverseKind(v), back: true });
      if (!RELATION_KINDS.has(v)) append(ends, v, { from, to });
    }
  }
  const relationsOf = (card: string) => relations.get(card) ?? NONE;
  const kindOf = ({ v, back }: Relation) => {
    if (RELATION_KINDS.has(v)) return v;
    const kind = library.card(v)?.rel;
    return kind && back ? inverseKind(kind) : kind;
  };
  return {
    relationsOf,
    endsOf: (card) => ends.get(card) ?? NONE,
    kindOf,
    dependentsOf: (card) =>
      relationsOf(card)
        .filter((relation) => RELATION_KINDS.get(kindOf(relation) ?? '')?.dependent)
        .map(({ to }) => to),
  };
}
