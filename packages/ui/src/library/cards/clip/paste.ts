import { type FloatNode, type MapNode, type MindMap, newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  type EditOverlay,
  findNode,
  insertNodes,
  moveNodes,
  nodesToFloats,
  removeNodes,
  topmostNodes,
  VaultError,
  walkMapNodes,
} from '@lumivane/core/library';
import { type ClipNode, type MapClip, needMap } from './map-clip.ts';

/** Under a node, or as free-standing trees of which each further one stands `dy` lower. */
export type PasteTarget = { parent: string } | { x: number; y: number; dy?: number };

/** The map with the trees at their target. */
function place(map: MindMap, target: PasteTarget, trees: MapNode[]): MindMap {
  if ('parent' in target) {
    if (!findNode(map, target.parent)) throw new VaultError(tx('要粘贴到的卡片不在了'));
    return insertNodes(map, target.parent, trees);
  }
  const { x, y, dy = 0 } = target;
  const floats = trees.map((tree, index): FloatNode => ({ ...tree, x: Math.round(x), y: Math.round(y + index * dy) }));
  return { ...map, floats: [...(map.floats ?? []), ...floats] };
}

/** Adds the copied trees as new nodes, whose cards `choose` gives; returns the ids of their tops. */
export function pasteClipTrees(
  overlay: EditOverlay,
  mapKey: string,
  target: PasteTarget,
  trees: readonly ClipNode[],
  choose: (node: ClipNode) => string,
): string[] {
  const map = needMap(overlay, mapKey);
  const make = (from: ClipNode): MapNode => {
    const card = choose(from);
    if (!overlay.card(card)) throw new VaultError(tx('卡片不存在：{card}', { card }));
    const { collapsed, w, h, children } = from;
    return {
      node: newId(),
      card,
      ...(collapsed && { collapsed }),
      ...(w && { w }),
      ...(h && { h }),
      children: children.map(make),
    };
  };
  const made = trees.map(make);
  overlay.putMap(place(map, target, made));
  return made.map(({ node }) => node);
}

/** Moves what was cut, as it is now, to the target; returns the number of subtrees that moved. */
export function pasteCut(overlay: EditOverlay, mapKey: string, target: PasteTarget, clip: MapClip): number {
  const map = needMap(overlay, mapKey);
  if (clip.from.map === mapKey) return moveWithin(overlay, mapKey, map, target, clip.nodes);

  const source = overlay.map(clip.from.map);
  if (!source) throw new VaultError(tx('剪下来的那张脑图不在了'));
  const cut = topmostNodes(source, new Set(clip.nodes));
  if (cut.length === 0) return 0;
  const taken = new Set<string>();
  walkMapNodes(map, ({ node }) => taken.add(node));
  const moved = cut.map((node) => settle(node, taken));
  overlay.putMap(place(map, target, moved));
  overlay.putMap(removeNodes(source, new Set(cut.map(({ node }) => node))));
  return moved.length;
}

function moveWithin(
  overlay: EditOverlay,
  mapKey: string,
  map: MindMap,
  target: PasteTarget,
  nodes: readonly string[],
): number {
  if ('parent' in target) return moveNodes(overlay, mapKey, nodes, target.parent);
  const { x, y, dy = 0 } = target;
  const tops = topmostNodes(map, new Set(nodes));
  return nodesToFloats(
    overlay,
    mapKey,
    tops.map(({ node }, index) => ({ node, x, y: y + index * dy })),
  );
}

/** The subtree for another map: without a place of its own, and with new ids where that map uses them already. */
function settle({ x: _x, y: _y, ...node }: MapNode & Partial<FloatNode>, taken: ReadonlySet<string>): MapNode {
  return {
    ...node,
    node: taken.has(node.node) ? newId() : node.node,
    children: node.children.map((child) => settle(child, taken)),
  };
}
