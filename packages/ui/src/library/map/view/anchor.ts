import type { Box } from '../../pan-zoom/index.ts';
import { type Arrangement, type PlacedNode, touches } from '../scene/arrangement.ts';

/**
 * The card that should keep its place on the screen while others move: the selected one when it stays where it is in
 * the tree, else the one that it came to, else what stands nearest to the middle of the view.
 */
export function anchorOf(
  before: Arrangement,
  after: Arrangement,
  view: Box,
  selected: string | null,
): string | undefined {
  const seen = (node: PlacedNode | undefined) => node !== undefined && touches(node.box, view);
  const now = selected === null ? undefined : after.byId.get(selected);
  if (now) {
    const then = before.byId.get(now.id);
    if (seen(then) && then?.parent === now.parent && !now.free) return now.id;
    if (now.parent !== null && seen(before.byId.get(now.parent))) return now.parent;
  }
  const middle = { x: view.x + view.w / 2, y: view.y + view.h / 2 };
  let nearest: string | undefined;
  let least = Number.POSITIVE_INFINITY;
  for (const { id, box } of before.nodes) {
    if (!touches(box, view)) continue;
    const there = after.byId.get(id);
    if (!there) continue;
    const distance = Math.hypot(box.x + box.w / 2 - middle.x, box.y + box.h / 2 - middle.y);
    if (distance >= least) continue;
    least = distance;
    nearest = id;
  }
  return nearest;
}
