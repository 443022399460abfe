import type { MapNode, MindMap } from '@lumivane/core/formats';
import type { Box, Point } from '../../pan-zoom/index.ts';
import { type LaidNode, layoutMap, type SizeOf } from '../layout/layout-map.ts';

/** A visible node with its box on the canvas. */
export interface PlacedNode extends LaidNode {
  box: Box;
  /** Top node of a free-standing tree. */
  free: boolean;
}

/** Where everything on the canvas stands. */
export interface Arrangement {
  /** Parents before their children. */
  nodes: PlacedNode[];
  byId: ReadonlyMap<string, PlacedNode>;
  /** Ids of the visible children, in order. */
  childrenOf: ReadonlyMap<string, string[]>;
  bounds: Box;
}

/** Lays out the map's tree around (0, 0), and each free-standing tree with its top card's corner at its place. */
export function arrange(map: MindMap, sizeOf: SizeOf, banded: boolean): Arrangement {
  const nodes: PlacedNode[] = [];
  const byId = new Map<string, PlacedNode>();
  const childrenOf = new Map<string, string[]>();
  const sizes = new Map<string, { w: number; h: number }>();
  const remembered = (node: MapNode, depth: number) => {
    let size = sizes.get(node.node);
    if (!size) {
      size = sizeOf(node, depth);
      sizes.set(node.node, size);
    }
    return size;
  };
  const add = (tree: MapNode, place?: { x: number; y: number }) => {
    const laid = layoutMap(tree, remembered, banded);
    const [x, y] = place ? [place.x, place.y - laid[0]!.y] : [0, 0];
    for (const node of laid) {
      const placed = node as PlacedNode;
      placed.box = { x: node.x + x, y: node.y + y, ...sizes.get(node.id)! };
      placed.free = place !== undefined && node.parent === null;
      nodes.push(placed);
      byId.set(node.id, placed);
      if (node.parent !== null) {
        const siblings = childrenOf.get(node.parent);
        if (siblings) siblings.push(node.id);
        else childrenOf.set(node.parent, [node.id]);
      }
    }
  };
  add(map.root);
  for (const float of map.floats ?? []) add(float, float);
  return { nodes, byId, childrenOf, bounds: boundsOf(nodes.map(({ box }) => box)) };
}

function boundsOf(boxes: readonly Box[]): Box {
  let [left, top, right, bottom] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY, -Infinity, -Infinity];
  for (const { x, y, w, h } of boxes) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x + w);
    bottom = Math.max(bottom, y + h);
  }
  return boxes.length > 0 ? { x: left, y: top, w: right - left, h: bottom - top } : { x: 0, y: 0, w: 0, h: 0 };
}

export const touches = (a: Box, b: Box): boolean =>
  a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h;

/** The ids of a node and all visible ones below it. */
export function withBelow({ childrenOf }: Arrangement, id: string): string[] {
  const found = [id];
  for (const each of found) found.push(...(childrenOf.get(each) ?? []));
  return found;
}

/** The card drawn on top at a point of the canvas. */
export const nodeAtPoint = (on: Arrangement | null, { x, y }: Point): PlacedNode | undefined =>
  on?.nodes.findLast(({ box }) => x >= box.x && x < box.x + box.w && y >= box.y && y < box.y + box.h);
