import type { FloatNode, MapNode, MindMap } from '../formats/index.ts';

export interface FoundNode {
  node: MapNode;
  /** Undefined for the root and for the top of a free-standing tree. */
  parent?: MapNode;
  /** Among its siblings, or among the free-standing trees. */
  index: number;
}

/** Calls `visit` for every node, parents first: the root's tree, then each free-standing one. */
export function walkMapNodes(map: MindMap, visit: (node: MapNode, place: FoundNode & { depth: number }) => void): void {
  const walk = (node: MapNode, index: number, depth: number, parent?: MapNode) => {
    visit(node, { node, parent, index, depth });
    node.children.forEach((child, at) => {
      walk(child, at, depth + 1, node);
    });
  };
  walk(map.root, 0, 0);
  map.floats?.forEach((float, at) => {
    walk(float, at, 0);
  });
}

export function findNode(map: MindMap, id: string): FoundNode | undefined {
  const search = (list: MapNode[], parent?: MapNode): FoundNode | undefined => {
    for (const [index, node] of list.entries()) {
      if (node.node === id) return { node, parent, index };
      const found = search(node.children, node);
      if (found) return found;
    }
    return undefined;
  };
  return search([map.root]) ?? search(map.floats ?? []);
}

export const isInSubtree = (top: MapNode, id: string): boolean =>
  top.node === id || top.children.some((child) => isInSubtree(child, id));

/** The nodes among the ids that lie under none of the others, in the map's order; never the root. */
export function topmostNodes(map: MindMap, ids: ReadonlySet<string>, exclude?: (node: MapNode) => boolean): MapNode[] {
  const found: MapNode[] = [];
  const search = (node: MapNode) => {
    if (node === map.root || !ids.has(node.node)) node.children.forEach(search);
    else if (!exclude?.(node)) found.push(node);
  };
  search(map.root);
  map.floats?.forEach(search);
  return found;
}

const unlessSame = <Item>(before: Item[], after: Item[]): Item[] =>
  after.length === before.length && after.every((item, index) => item === before[index]) ? before : after;

/**
 * The map with `change` applied to every node, children before their parents. `change` gives a new node or the
 * same one; whatever holds no new node stays the same object.
 */
export function changeNodes(map: MindMap, change: (node: MapNode) => MapNode): MindMap {
  const visit = <Node extends MapNode>(node: Node): Node => {
    const children = unlessSame(node.children, node.children.map(visit));
    return change(children === node.children ? node : { ...node, children }) as Node;
  };
  const root = visit(map.root);
  const floats = map.floats && unlessSame(map.floats, map.floats.map(visit));
  if (root === map.root && floats === map.floats) return map;
  return { ...map, root, ...(floats && { floats }) };
}

/** A copy of the map with these free-standing trees. */
export function withFloats(map: MindMap, floats: FloatNode[]): MindMap {
  const { floats: _, ...rest } = map;
  return floats.length > 0 ? { ...rest, floats } : rest;
}

/** A copy of the map without these nodes and what hangs under them; the root stays. */
export function removeNodes(map: MindMap, ids: ReadonlySet<string>): MindMap {
  const stays = (node: MapNode) => !ids.has(node.node);
  const kept = changeNodes(map, (node) =>
    node.children.every(stays) ? node : { ...node, children: node.children.filter(stays) },
  );
  return kept.floats?.every(stays) === false ? withFloats(kept, kept.floats.filter(stays)) : kept;
}

/** A copy of the map with the nodes among the parent's children, which are unfolded; at the end without an index. */
export const insertNodes = (
  map: MindMap,
  parent: string,
  nodes: MapNode[],
  index = Number.POSITIVE_INFINITY,
): MindMap =>
  changeNodes(map, (node) =>
    node.node === parent
      ? { ...node, collapsed: false, children: node.children.toSpliced(Math.max(0, index), 0, ...nodes) }
      : node,
  );

/** The node without the place that a free-standing tree has. */
export function unplaced(node: MapNode): MapNode {
  const { x: _x, y: _y, ...rest } = node as FloatNode;
  return rest;
}

/** The map with the nodes that it lacks of those in a former version, each under the nearest parent that is left. */
export function withNodesOf(former: MindMap, map: MindMap, isWanted: (node: MapNode) => boolean): MindMap {
  const parents = new Map<MapNode, MapNode>();
  let whole = map;
  walkMapNodes(former, (node, { parent }) => {
    if (parent) parents.set(node, parent);
    if (!isWanted(node) || cardsShown(whole).has(node.card)) return;
    let home = parent;
    while (home && !findNode(whole, home.node)) home = parents.get(home);
    whole = insertNodes(whole, (home ?? whole.root).node, [{ ...unplaced(node), children: [] }]);
  });
  return whole;
}

const shown = new WeakMap<MindMap, ReadonlySet<string>>();

/** The keys of the cards that the map shows. Maps never change in place, so each is walked once. */
export function cardsShown(map: MindMap): ReadonlySet<string> {
  let cards = shown.get(map);
  if (!cards) {
    const found = new Set<string>();
    walkMapNodes(map, (node) => found.add(node.card));
    cards = found;
    shown.set(map, cards);
  }
  return cards;
}
