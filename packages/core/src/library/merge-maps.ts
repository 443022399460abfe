import type { FloatNode, MapNode, MindMap } from '../formats/index.ts';
import { changeNodes, type FoundNode, findNode, removeNodes, unplaced, walkMapNodes, withFloats } from './map-tree.ts';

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

type Fields = Record<string, unknown>;

/** Mine with the fields that only the file has changed since `base`. */
function withNews<Item extends object>(base: Item, disk: Item, mine: Item, placed: readonly string[]): Item {
  const [before, there, own] = [base, disk, mine] as Fields[] as [Fields, Fields, Fields];
  const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
  const isNews = (key: string) => !isSame(there[key], before[key]) && isSame(own[key], before[key]);
  const news = Object.keys({ ...before, ...there }).filter((key) => !placed.includes(key) && isNews(key));
  return news.length > 0 ? { ...mine, ...Object.fromEntries(news.map((key) => [key, there[key]])) } : mine;
}

const isSamePlace = (one: FoundNode, other: FoundNode): boolean =>
  one.parent?.node === other.parent?.node &&
  (one.parent !== undefined || JSON.stringify(placeOf(one.node)) === JSON.stringify(placeOf(other.node)));

/**
 * As `mergeMap3`, for what was changed within one moment: a node that only the file on disk has moved, folded or sized
 * since `base` is as it is there.
 */
export function mergeMapEdits(base: MindMap | null, disk: MindMap, own: MindMap, lift = false): MindMap {
  const merged = mergeMap3(base, disk, own, lift);
  if (!base) return merged;
  const [before, there, mine] = [placesOf(base), placesOf(disk), placesOf(own)];
  const withFields = changeNodes(withNews(base, disk, merged, ['root', 'floats']), (node) => {
    const [was, is] = [before.get(node.node)?.node, there.get(node.node)?.node];
    return was && is && mine.has(node.node) ? withNews(was, is, node, ['children', 'x', 'y']) : node;
  });
  const isMovedThere = (id: string, place: FoundNode): boolean => {
    const [was, now] = [before.get(id), mine.get(id)];
    return was !== undefined && now !== undefined && isSamePlace(was, now) && !isSamePlace(was, place);
  };
  const moved = [...there].filter(([id, place]) => place.node !== disk.root && isMovedThere(id, place));
  return withOrderOf([before, there, mine], moved.reduce(moveThere, withFields));
}

/** The map with a node in the place that it has on disk, if that can be. */
function moveThere(map: MindMap, [id, { node: there, parent, index }]: [string, FoundNode]): MindMap {
  const found = findNode(map, id);
  if (!found || found.node === map.root) return map;
  const rest = removeNodes(map, new Set([id]));
  if (!parent) return withFloats(rest, (rest.floats ?? []).toSpliced(index, 0, { ...found.node, ...placeOf(there) }));
  // It may be gone, or hang below the node itself.
  if (!findNode(rest, parent.node)) return map;
  return changeNodes(rest, (at) =>
    at.node === parent.node ? { ...at, children: at.children.toSpliced(index, 0, unplaced(found.node)) } : at,
  );
}

/** The map with its siblings in the order that only the file on disk has given them since `base`. */
function withOrderOf(versions: [base: Places, disk: Places, own: Places], map: MindMap): MindMap {
  return changeNodes(map, (node) => {
    const lists = versions.map((places) => places.get(node.node)?.node.children.map((child) => child.node));
    const all = node.children.filter((child) => lists.every((list) => list?.includes(child.node)));
    const shared = new Set(all.map((child) => child.node));
    const [was, is, now] = lists.map((list = []) => list.filter((id) => shared.has(id))) as [
      string[],
      string[],
      string[],
    ];
    if (`${was}` !== `${now}` || `${was}` === `${is}`) return node;
    const byId = new Map(all.map((child) => [child.node, child]));
    const order = is.values();
    const next = () => byId.get(order.next().value!)!;
    return { ...node, children: node.children.map((child) => (shared.has(child.node) ? next() : child)) };
  });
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
