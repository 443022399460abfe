import { type MapNode, mapKey } from '@lumivane/core/formats';
import type { AppFields } from './app-state.ts';

type Open = Pick<AppFields, 'vault' | 'map' | 'set'>;

function find(nodes: readonly MapNode[], test: (node: MapNode) => boolean): MapNode | null {
  const waiting = [...nodes];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if (test(node)) return node;
    waiting.push(...node.children);
  }
  return null;
}

/** The key of the card that a node of the open map shows. */
export function nodeCard({ vault, map }: Open, id: string): string | null {
  const open = map === null ? undefined : vault?.map(map);
  return open ? (find([open.root, ...(open.floats ?? [])], ({ node }) => node === id)?.card ?? null) : null;
}

/** Where a card stands: in the open map if it is there, else in another map of its set. */
export function findCardNode({ vault, map }: Open, card: string): { map: string; node: string } | null {
  if (!vault) return null;
  const set = vault.known.card(card)?.set;
  const open = map === null ? undefined : vault.map(map);
  const candidates = [...(open ? [open] : []), ...(set === undefined ? [] : vault.mapsOf(set))];
  for (const candidate of candidates) {
    const node = find([candidate.root, ...(candidate.floats ?? [])], (each) => each.card === card);
    if (node) return { map: mapKey(candidate), node: node.node };
  }
  return null;
}
