import type { Box, Viewport } from '../../pan-zoom/index.ts';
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
  return inTheMiddle(before, view, ({ id }) => after.byId.has(id))?.id;
}

/** Where to look when what was in view has been folded away or deleted: the nearest card above it that is left. */
export function remainderOf(
  before: Arrangement,
  after: Arrangement,
  view: Box,
  selected: string | null,
): PlacedNode | undefined {
  if (after.nodes.some(({ box }) => touches(box, view))) return undefined;
  const chosen = before.byId.get(selected ?? '');
  let node = chosen && touches(chosen.box, view) ? chosen : inTheMiddle(before, view);
  while (node && !after.byId.has(node.id)) node = before.byId.get(node.parent ?? '');
  return node && after.byId.get(node.id);
}

/** The view in which a card is where it was on the screen, though the canvas has been laid out anew. */
export function viewKeeping(view: Viewport, before: Arrangement, after: Arrangement, id: string | undefined): Viewport {
  const [from, to] = [before, after].map(({ byId }) => (id === undefined ? undefined : byId.get(id)?.box));
  const { x, y, zoom } = view;
  return from && to ? { x: x - (to.x - from.x) * zoom, y: y - (to.y - from.y) * zoom, zoom } : view;
}

/** The card in view that stands nearest to its middle. */
export function inTheMiddle(on: Arrangement, view: Box, may = (_: PlacedNode) => true): PlacedNode | undefined {
  const middle = { x: view.x + view.w / 2, y: view.y + view.h / 2 };
  let nearest: PlacedNode | undefined;
  let least = Number.POSITIVE_INFINITY;
  for (const node of on.nodes) {
    const { box } = node;
    if (!touches(box, view) || !may(node)) continue;
    const distance = Math.hypot(box.x + box.w / 2 - middle.x, box.y + box.h / 2 - middle.y);
    if (distance >= least) continue;
    least = distance;
    nearest = node;
  }
  return nearest;
}
