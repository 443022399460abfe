import { type MindMap, mapKey, newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { addChildNode, type EditOverlay, findNode, VaultError } from '@lumivane/core/library';
import { useAppStore } from '../../frame/app/index.ts';
import { ROW_STEP } from '../reading/index.ts';
import type { PasteTarget } from './clip/paste.ts';

/** Where a new node goes: among a node's children (last without an index), or free-standing on the canvas. */
export type CardPlace = { parent: string; index?: number } | { x: number; y: number };

interface FreePlace {
  map: string;
  x: number;
  y: number;
}

let free: FreePlace | null = null;

/**
 * The empty spot of a map that the user pressed last. Cards that are pasted while none is selected land there, each
 * further one a row lower.
 */
export const freePlace = {
  set(map: string, x: number, y: number): void {
    free = { map, x, y };
  },
  clear(): void {
    free = null;
  },
};

/** The node that these commands made last: further cards follow it. */
let lastAdded: { map: string; node: string } | null = null;

export function rememberAdded(map: string, node: string): void {
  lastAdded = { map, node };
}

export type MapLookup = Pick<EditOverlay, 'map'>;

/** The selected node, when it belongs to this map. */
function selectedIn(map: MindMap): string | undefined {
  const app = useAppStore.getState();
  return app.map === mapKey(map) && app.node !== null && findNode(map, app.node) ? app.node : undefined;
}

/** Where pasted trees go: under the selected node, else at the free place, else below what stands free already. */
export function pastePlace(
  key: string,
  trees = 1,
  library: MapLookup | null = useAppStore.getState().vault,
): PasteTarget {
  const map = library?.map(key);
  const parent = map && selectedIn(map);
  if (parent !== undefined) return { parent };
  if (free?.map === key) {
    const { x, y } = free;
    free = { ...free, y: y + ROW_STEP * trees };
    return { x, y, dy: ROW_STEP };
  }
  const [lowest] = (map?.floats ?? []).toSorted((a, b) => b.y - a.y);
  return lowest ? { x: lowest.x, y: lowest.y + 1.4 * ROW_STEP, dy: ROW_STEP } : { x: -460, y: 0, dy: ROW_STEP };
}

/**
 * Where a new card goes: under the selected node, else beside the card that was added last. What is pasted while no
 * node is selected stands free.
 */
export function newCardPlace(library: MapLookup, key: string, paste = false): CardPlace {
  const map = library.map(key);
  if (!map) throw new VaultError(tx('脑图不存在：{key}', { key }));
  const selected = selectedIn(map);
  if (paste && selected === undefined) {
    const place = pastePlace(key, 1, library);
    if ('x' in place) return { x: place.x, y: place.y };
  }
  const anchor = lastAdded?.map === key ? findNode(map, lastAdded.node) : undefined;
  if (selected !== undefined && selected !== anchor?.node.node) return { parent: selected };
  if (anchor?.parent) return { parent: anchor.parent.node, index: anchor.index + 1 };
  return { parent: selected ?? map.root.node };
}

/** After another node, or under it when that is the top of a tree. */
export function placeAfter(library: MapLookup, key: string, node: string): CardPlace {
  const map = library.map(key);
  const found = map && findNode(map, node);
  return found?.parent ? { parent: found.parent.node, index: found.index + 1 } : { parent: node };
}

/** Hangs a card into the map and gives the new node's id. */
export function addNodeAt(overlay: EditOverlay, key: string, place: CardPlace, card: string, node = newId()): string {
  if ('parent' in place) return addChildNode(overlay, key, place.parent, card, place.index, node);
  const map = overlay.map(key);
  if (!map) throw new VaultError(tx('脑图不存在：{key}', { key }));
  const float = { node, card, children: [], x: Math.round(place.x), y: Math.round(place.y) };
  overlay.putMap({ ...map, floats: [...(map.floats ?? []), float] });
  return node;
}
