import type { FloatNode, MapNode, MindMap } from '../formats/index.ts';
import { type FoundNode, walkMapNodes, withFloats } from './map-tree.ts';

type Places = Map<string, FoundNode>;

function placesOf(map: MindMap): Places {
  const places: Places = new Map();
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

/**
 * My map with the nodes that were added and deleted on disk since `base`. Everything else is mine. What still lives
 * below a node deleted on disk goes to its place there, or up into the deleted node's place when only I have it.
 */
export function mergeMap3(base: MindMap, disk: MindMap, mine: MindMap): MindMap {
  const [before, there, here] = [placesOf(base), placesOf(disk), placesOf(mine)];
  const added = new Set([...there.keys()].filter((id) => !before.has(id) && !here.has(id)));
  const deleted = new Set([...before.keys()].filter((id) => !there.has(id) && here.has(id) && id !== mine.root.node));
  if (added.size === 0 && deleted.size === 0) return mine;

  const merged = structuredClone(mine);
  const loose = takeOut(merged, deleted);
  const floats = merged.floats ?? [];
  const placed = new Map<string, MapNode>();
  const settle = (node: MapNode) => {
    placed.set(node.node, node);
    node.children.forEach(settle);
  };
  [merged.root, ...floats].forEach(settle);

  for (const [id, place] of there) {
    const node = added.has(id) ? { ...place.node, children: [] } : loose.get(id)?.node;
    const parent = place.parent && placed.get(place.parent.node);
    if (!node || (place.parent ? !parent : place.node === disk.root)) continue;
    const top = parent ? node : { ...node, ...placeOf(place.node) };
    (parent?.children ?? floats).splice(place.index, 0, top as FloatNode);
    settle(top);
    loose.delete(id);
  }
  for (const { node, home } of loose.values()) {
    if ('parent' in home) home.parent.children.splice(home.index++, 0, node);
    else {
      floats.push({ ...node, ...placeOf(home) });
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
