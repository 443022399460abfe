import { type Box, type Camera, MIN_ZOOM, sightIn, type Viewport } from '../../pan-zoom/index.ts';
import { type Arrangement, type PlacedNode, touches } from '../scene/arrangement.ts';
import type { MapViewport } from '../scene/viewport-memory.ts';

const MARGIN = 40;
/** The bars at the top and at the bottom of the view cover as much. */
const ABOVE = 96;
const BELOW = 60;
/** Cards can be read from this scale on. */
export const READABLE = 0.5;
/** The smallest scale at which a map is shown whole when it is opened. */
const WHOLE = 0.55;
/** The smallest at which one that was in view as a whole stays so when its room gets smaller: names can still be read. */
const STILL_WHOLE = 0.3;
const NARROW_MARGIN = 20;
/** In pixels, what a row of bars covers at the top or the bottom. */
const BAR = 56;
const NEXT_BAR = 42;
/** In pixels. In a narrower view the chosen card's buttons stand in a row of their own. */
const ONE_ROW = 920;
const FIRST = 0.9;
/** On the canvas, what the bars cover beyond the margin. */
const BARS = 90;

export const contains = (outer: Box, inner: Box): boolean =>
  outer.x <= inner.x &&
  outer.y <= inner.y &&
  outer.x + outer.w >= inner.x + inner.w &&
  outer.y + outer.h >= inner.y + inner.h;

const around = (one: Box, other: Box): Box => {
  const [x, y] = [Math.min(one.x, other.x), Math.min(one.y, other.y)];
  const [right, bottom] = [Math.max(one.x + one.w, other.x + other.w), Math.max(one.y + one.h, other.y + other.h)];
  return { x, y, w: right - x, h: bottom - y };
};

/** The top card with as many of its branches, the nearest first, as can be read together. */
function firstLevel(camera: Camera, root: PlacedNode, branches: PlacedNode[]): Viewport | undefined {
  const middle = ({ box }: PlacedNode) => box.y + box.h / 2;
  const show = ({ x, y, w, h }: Box) => camera.viewOf({ x, y: y - BARS, w, h: h + 2 * BARS }, FIRST, 0, MARGIN);
  const farness = (node: PlacedNode) => Math.abs(middle(node) - middle(root));
  let part: Box | undefined;
  for (const { box } of branches.toSorted((a, b) => farness(a) - farness(b))) {
    const more = around(part ?? root.box, box);
    if (show(more).zoom < WHOLE) break;
    part = more;
  }
  return part && show(part);
}

/** The whole map between its bars, which then cover none of its cards. */
export function wholeView({ size: { w, h } }: Camera, bounds: Box): Viewport {
  const above = w < ONE_ROW ? BAR + NEXT_BAR : BAR;
  const height = h - above - BAR;
  const fitting = Math.min((w - 2 * NARROW_MARGIN) / Math.max(1, bounds.w), height / Math.max(1, bounds.h));
  const zoom = Math.min(1, Math.max(MIN_ZOOM, fitting));
  const [x, y] = [bounds.x + bounds.w / 2, bounds.y + bounds.h / 2];
  return { x: w / 2 - x * zoom, y: above + height / 2 - y * zoom, zoom };
}

/**
 * For a view whose room has changed from that size: shows the map as a whole, if it did so before and its names can still be
 * read then. What somebody has chosen to see stays as long as nothing of it is cut off, and comes no nearer.
 */
export function stillWhole(
  camera: Camera,
  bounds: Box,
  former: { w: number; h: number },
  isChosen: boolean,
  least = STILL_WHOLE,
): Viewport | undefined {
  if (!contains(sightIn(camera.view, former), bounds) || (isChosen && contains(camera.sight, bounds))) return undefined;
  const view = wholeView(camera, bounds);
  return view.zoom >= least && !(isChosen && view.zoom > camera.view.zoom) ? view : undefined;
}

/** How a map is first seen: whole when it can be read then, else its top card and the branches around it. */
export function openingView(
  camera: Camera,
  { bounds, nodes, byId, childrenOf }: Arrangement,
  remembered?: MapViewport,
): Viewport {
  if (remembered) {
    const { card } = remembered;
    const box = card && byId.get(card.node)?.box;
    const { zoom } = remembered;
    const view = box ? { x: card.x - box.x * zoom, y: card.y - box.y * zoom, zoom } : remembered;
    const sight = sightIn(view, camera.size);
    if (nodes.some((node) => touches(node.box, sight))) return view;
  }
  const whole = wholeView(camera, bounds);
  const [root] = nodes;
  if (whole.zoom >= WHOLE || !root) return whole;
  const branches = (childrenOf.get(root.id) ?? []).flatMap((id) => byId.get(id) ?? []);
  const first = firstLevel(camera, root, branches);
  if (first) return first;
  return { x: MARGIN - root.box.x * FIRST, y: camera.size.h / 2 - (root.box.y + root.box.h / 2) * FIRST, zoom: FIRST };
}

/** Moves the view just so far that a card is in it and can be read, of a tall one the beginning. */
export function bringIntoView(camera: Camera, { box }: PlacedNode, least = READABLE): void {
  const { w, h } = camera.size;
  const { view } = camera;
  const isFar = view.zoom < least;
  const zoom = isFar ? Math.max(least, FIRST) : view.zoom;
  const { x, y } = isFar ? { x: w / 2 - (box.x + box.w / 2) * zoom, y: h / 2 - (box.y + box.h / 2) * zoom } : view;
  const shift = (at: number, size: number, room: number, before: number, after: number) => {
    if (size > room - before - after || at < before) return before - at;
    return Math.min(0, room - after - at - size);
  };
  // A map that shows whole stays where it is.
  const dx = shift(box.x * zoom + x, box.w * zoom, w, NARROW_MARGIN, NARROW_MARGIN);
  const dy = shift(box.y * zoom + y, box.h * zoom, h, ABOVE, BELOW);
  if (isFar || Math.abs(dx) >= 1 || Math.abs(dy) >= 1) camera.glideTo({ x: x + dx, y: y + dy, zoom });
}
