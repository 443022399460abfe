import { type Vault, walkMapNodes } from '@lumivane/core/library';

interface Counts {
  sources: number;
  folders: number;
  maps: number;
  cards: number;
  /** Below the roots of the maps. */
  nodes: number;
}

/** A new set has one map with one card in it. */
const isContent = ({ sources, folders, maps, cards, nodes }: Counts): boolean =>
  sources > 0 || folders > 0 || nodes > 0 || maps > 1 || cards > 1;

/** The ids of the sets that hold something of their own, besides child sets. */
export function setsWithOwnContent(vault: Vault): ReadonlySet<string> {
  const counts = new Map<string, Counts>();
  for (const { id, sources, folders } of vault.sets.values())
    counts.set(id, { sources: sources.length, folders: folders.length, maps: 0, cards: 0, nodes: 0 });
  for (const cards of [vault.cards, vault.heads])
    for (const { set } of cards.values()) {
      const count = counts.get(set);
      if (count) count.cards++;
    }
  for (const map of vault.maps.values()) {
    const count = counts.get(map.set);
    if (!count) continue;
    count.maps++;
    walkMapNodes(map, (node) => {
      if (node !== map.root) count.nodes++;
    });
  }
  return new Set([...counts].filter(([, count]) => isContent(count)).map(([id]) => id));
}
