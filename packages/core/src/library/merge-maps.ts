import type { FloatNode, MapNode, MindMap } from '../formats/index.ts';
import { changeNodes, type FoundNode, walkMapNodes, withFloats } from './map-tree.ts';

type Places = Map<string, FoundNode>;

function placesOf(map: MindMap | null): Places {
  const places: Places = new Map();
  if (map)
    walkMapNodes(map, (node, place) => {
      if (!places.has(node.node)) places.set(node.node, place);
    });
  return places;
}

/** A living node whose parent was deleted on disk, and where it goes when the disk has no place for it. */
interface Loose {
  node: MapNode;
  home: Home;
}

/** A place among a node's children, or that of a free-standing tree. */
type Home = { parent: MapNode; index: number } | FloatNode;

/** Below each other when several trees come to stand in one place. */
const TREE_GAP = 110;

/** My map with the cards that its nodes were given on disk since `base`, as they are when cards go to another set. */
const followCards = (before: Places, there: Places, mine: MindMap): MindMap =>
  changeNodes(mine, (node) => {
    const [was, is] = [before, there].map((places) => places.get(node.node)?.node.card);
    return is !== undefined && is !== was && node.card === was ? { ...node, card: is } : node;
  });

/**
 * My map with the nodes that were added and deleted on disk since `base`, and the cards that they show there. Everything
 * else is mine. What still lives
 * below a node deleted on disk goes to its place there, or up into the deleted node's place when only I have it.
 * Without a `base` nothing counts as deleted. What others hung below a node that I removed goes with it, or with
 * `lift` into its place.
 */
export function mergeMap3(base: MindMap | null, disk: MindMap, own: MindMap, lift = false): MindMap {
  const [before, there] = [placesOf(base), placesOf(disk)];
  const mine = followCards(before, there, own);
  const here = placesOf(mine);
  const added = new Set([...there.keys()].filter((id) => !before.has(id) && !here.has(id)));
  const deleted = new Set([...before.keys()].filter((id) => !there.has(id) && here.has(id) && id !== mine.root.node));
  if (added.size === 0 && deleted.size === 0) return mine;

  const merged = structuredClone(mine);
  const loose = takeOut(merged, deleted);
  const floats = merged.floats ?? [];
  const nodes = new Map<string, MapNode>();
  const parents = new Map<MapNode, MapNode>();
  const learn = (node: MapNode) => {
    nodes.set(node.node, node);
    for (const child of node.children) {
      parents.set(child, node);
      learn(child);
    }
  };
  [merged.root, ...floats, ...Array.from(loose.values(), ({ node }) => node)].forEach(learn);
  /** Hangs a node up, unless the parent is itself below it. */
  const hang = (node: MapNode, parent: MapNode, index: number): boolean => {
    for (let at: MapNode | undefined = parent; at; at = parents.get(at)) if (at === node) return false;
    parent.children.splice(index, 0, node);
    parents.set(node, parent);
    return true;
  };

  for (const [id, place] of there) {
    const node = added.has(id) ? { ...place.node, children: [] } : loose.get(id)?.node;
    let spot = place;
    while (lift && spot.parent && !nodes.has(spot.parent.node)) spot = there.get(spot.parent.node) as FoundNode;
    if (!node || spot.node === disk.root) continue;
    if (spot.parent) {
      const parent = nodes.get(spot.parent.node);
      if (!parent || !hang(node, parent, spot.index)) continue;
    } else floats.splice(spot.index, 0, Object.assign(node, placeOf(spot.node)));
    nodes.set(id, node);
    loose.delete(id);
  }
  for (const { node, home } of loose.values()) {
    if ('parent' in home) {
      if (!hang(node, home.parent, home.index++)) hang(node, merged.root, merged.root.children.length);
    } else {
      floats.push(Object.assign(node, placeOf(home)));
      home.y += TREE_GAP;
    }
  }
  return withFloats(merged, floats);
}

const placeOf = (node: MapNode) => ({ x: (node as FloatNode).x, y: (node as FloatNode).y });

/** Takes the deleted nodes out of the map, and gives what still lives below them. */
function takeOut(map: MindMap, deleted: ReadonlySet<string>): Map<string, Loose> {
  const loose = new Map<string, Loose>();
  const below = (node: MapNode, home: Home) => {
    for (const child of node.children) {
      if (deleted.has(child.node)) below(child, home);
      else {
        keep(child);
        loose.set(child.node, { node: child, home });
      }
    }
  };
  const keep = (node: MapNode) => {
    const children: MapNode[] = [];
    for (const child of node.children) {
      if (deleted.has(child.node)) below(child, { parent: node, index: children.length });
      else {
        keep(child);
        children.push(child);
      }
    }
    node.children = children;
  };
  keep(map.root);
  map.floats = map.floats?.filter((float) => {
    const stays = !deleted.has(float.node);
    if (stays) keep(float);
    else below(float, float);
    return stays;
  });
  return loose;
}
