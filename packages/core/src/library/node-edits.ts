import { type MapNode, type MindMap, newId } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { VaultError } from './errors.ts';
import {
  changeNodes,
  findNode,
  insertNodes,
  isInSubtree,
  removeNodes,
  topmostNodes,
  unplaced,
  walkMapNodes,
  withFloats,
} from './map-tree.ts';
import type { EditOverlay } from './overlay.ts';

export function needMap(overlay: EditOverlay, key: string): MindMap {
  const map = overlay.map(key);
  if (!map) throw new VaultError(tx('脑图不存在：{key}', { key }));
  return map;
}

/** Hangs a card under a node and unfolds that node; returns the new node's id. */
export function addChildNode(
  overlay: EditOverlay,
  mapKey: string,
  parentNode: string,
  card: string,
  position?: number,
  nodeId?: string,
): string {
  const map = needMap(overlay, mapKey);
  if (!overlay.card(card)) throw new VaultError(tx('卡片不存在：{card}', { card }));
  if (!findNode(map, parentNode)) throw new VaultError(tx('节点不存在：{parentNode}', { parentNode }));
  if (nodeId !== undefined && findNode(map, nodeId)) throw new VaultError(tx('节点已存在：{nodeId}', { nodeId }));
  const node: MapNode = { node: nodeId ?? newId(), card, children: [] };
  overlay.putMap(insertNodes(map, parentNode, [node], position));
  return node.node;
}

/** Moves a node with its subtree; the position counts the new parent's children as they are before the move. */
export function moveNode(
  overlay: EditOverlay,
  mapKey: string,
  nodeId: string,
  newParent: string,
  position?: number,
): void {
  const map = needMap(overlay, mapKey);
  const found = findNode(map, nodeId);
  if (!found || found.node === map.root) throw new VaultError(tx('根节点不能移动'));
  if (isInSubtree(found.node, newParent)) throw new VaultError(tx('不能移到自己的子节点下'));
  if (!findNode(map, newParent)) throw new VaultError(tx('节点不存在：{newParent}', { newParent }));
  const countsItself = position !== undefined && found.parent?.node === newParent && position > found.index;
  const rest = removeNodes(map, new Set([nodeId]));
  overlay.putMap(insertNodes(rest, newParent, [unplaced(found.node)], countsItself ? position - 1 : position));
}

/** Moves the topmost of the nodes before a sibling, or to the end; returns how many moved. */
export function moveNodes(
  overlay: EditOverlay,
  mapKey: string,
  nodeIds: readonly string[],
  newParent: string,
  before?: string,
): number {
  const map = needMap(overlay, mapKey);
  if (!findNode(map, newParent)) throw new VaultError(tx('节点不存在：{newParent}', { newParent }));
  const moving = topmostNodes(map, new Set(nodeIds), (node) => isInSubtree(node, newParent));
  if (moving.length === 0) return 0;
  const rest = removeNodes(map, new Set(moving.map((node) => node.node)));
  const at = findNode(rest, newParent)?.node.children.findIndex((child) => child.node === before) ?? -1;
  overlay.putMap(insertNodes(rest, newParent, moving.map(unplaced), at < 0 ? undefined : at));
  return moving.length;
}

/** Makes each node with its subtree a free-standing tree at its place; returns how many there are. */
export function nodesToFloats(
  overlay: EditOverlay,
  mapKey: string,
  places: readonly { node: string; x: number; y: number }[],
): number {
  let map = needMap(overlay, mapKey);
  let count = 0;
  for (const { node: id, x, y } of places) {
    const found = findNode(map, id);
    if (!found || found.node === map.root) continue;
    const rest = removeNodes(map, new Set([id]));
    map = withFloats(rest, [...(rest.floats ?? []), { ...found.node, x: Math.round(x), y: Math.round(y) }]);
    count++;
  }
  if (count > 0) overlay.putMap(map);
  return count;
}

/** Folds and unfolds every node by a rule; the root and the tops of free-standing trees have depth 0. */
export function setCollapsedByDepth(
  overlay: EditOverlay,
  mapKey: string,
  rule: (node: MapNode, depth: number) => boolean,
): void {
  const map = needMap(overlay, mapKey);
  const collapsed = new Map<string, boolean>();
  walkMapNodes(map, (node, { depth }) => collapsed.set(node.node, rule(node, depth)));
  overlay.putMap(
    changeNodes(map, (node) => {
      const wanted = collapsed.get(node.node) ?? false;
      return Boolean(node.collapsed) === wanted ? node : { ...node, collapsed: wanted };
    }),
  );
}
