/*
 * Finds the next card for an arrow key from the layout: left follows the parent, right picks among
 * the children, up and down search the cards by position, across branches.
 */
import type { Arrangement, PlacedNode } from '../scene/arrangement.ts';

export type Direction = 'ArrowLeft' | 'ArrowRight' | 'ArrowUp' | 'ArrowDown';

const middle = ({ box }: PlacedNode): number => box.y + box.h / 2;

/** The card that an arrow key leads to: the parent, the nearest child, or what stands above or below. */
export function neighbour(on: Arrangement, from: PlacedNode, direction: Direction): PlacedNode | undefined {
  if (direction === 'ArrowLeft') return from.parent === null ? undefined : on.byId.get(from.parent);
  // On a tie the earlier node stays; an empty list gives undefined.
  const near = (nodes: PlacedNode[], distance: (node: PlacedNode) => number) =>
    nodes.reduce<PlacedNode | undefined>(
      (best, node) => (best && distance(best) <= distance(node) ? best : node),
      undefined,
    );
  if (direction === 'ArrowRight') {
    const children = (on.childrenOf.get(from.id) ?? []).map((id) => on.byId.get(id)!);
    return near(children, (child) => Math.abs(middle(child) - middle(from)));
  }
  const way = direction === 'ArrowDown' ? 1 : -1;
  // Only cards that overlap the current one in width count, so up and down keep to a column.
  const ahead = on.nodes.filter(
    (node) =>
      node !== from &&
      (middle(node) - middle(from)) * way > 0 &&
      node.box.x < from.box.x + from.box.w &&
      from.box.x < node.box.x + node.box.w,
  );
  // A sideways offset counts half: 60 down and 40 aside costs 80, so 70 straight down wins.
  return near(ahead, (node) => Math.abs(middle(node) - middle(from)) + Math.abs(node.box.x - from.box.x) / 2);
}
