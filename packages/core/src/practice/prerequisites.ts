/*
 * Turns the mind maps of a set into an order of learning by walking each tree from the top down.
 * One walk fills the order, the prerequisites and the weights together; cards that stand on no map
 * follow at the end.
 */
import { type Card, cardKey, type MapNode, type MindMap } from '../formats/index.ts';

/** What the maps of a set say about the order of learning. */
export interface PrereqGraph {
  /** Card keys in map order. */
  order: string[];
  /**
   * Cards that are on no map have no entry here, so readers need a fallback.
   */
  prereqs: Map<string, string[]>;
  weight: Map<string, number>;
}

/** A card builds on the one above it and the last two before it. */
export function prereqOrder(maps: readonly MindMap[], cards: readonly Card[]): PrereqGraph {
  const known = new Map(cards.map((card) => [cardKey(card), card]));
  const order = new Set<string>();
  const prereqs = new Map<string, string[]>();
  const weight = new Map<string, number>();

  const visit = (node: MapNode, depth: number, above: string | undefined, before: string[]) => {
    const card = known.get(node.card);
    if (card) {
      order.add(node.card);
      const candidates = [...(above ? [above] : []), ...before.slice(-2)].filter((key) => key !== node.card);
      const present = prereqs.get(node.card);
      // A card in several places keeps its longest list; on a tie the first one stays.
      if (!present || candidates.length > present.length) prereqs.set(node.card, candidates);
      const gain = 1 + (card.note ? 1 : 0) + 0.5 * Math.max(0, 3 - depth);
      weight.set(node.card, (weight.get(node.card) ?? 0) + gain);
    }
    const siblings: string[] = [];
    for (const child of node.children) {
      // The child joins `siblings` only after its visit, so it sees just those before it. A node
      // without a known card passes on the card above.
      visit(child, depth + 1, card ? node.card : above, siblings);
      if (known.has(child.card)) siblings.push(child.card);
    }
  };
  for (const map of maps) for (const tree of [map.root, ...(map.floats ?? [])]) visit(tree, 0, undefined, []);

  for (const key of known.keys()) {
    if (order.has(key)) continue;
    order.add(key);
    weight.set(key, 1);
  }
  return { order: [...order], prereqs, weight };
}
