import { type Card, type MapNode, mapKey } from '@lumivane/core/formats';
import { type Vault, walkMapNodes } from '@lumivane/core/library';

/** A card in the outline. */
export interface Line {
  /** Key of its map. */
  map: string;
  node: MapNode;
  parent?: MapNode;
  depth: number;
  card: Card;
}

/** The cards of a set's maps, from top to bottom as the maps have them. */
export const outlineLines = (vault: Vault, set: string): Line[] =>
  vault.mapsOf(set).flatMap((map) => {
    const lines: Line[] = [];
    // What stands free on a map comes after its tree, as if it hung under the top card.
    let free = 0;
    walkMapNodes(map, (node, { parent, depth }) => {
      if (depth === 0 && node !== map.root) free = 1;
      const card = vault.card(node.card);
      if (card) lines.push({ map: mapKey(map), node, parent, depth: depth + free, card });
    });
    return lines;
  });
