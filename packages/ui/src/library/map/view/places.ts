import { type Camera, sightIn, type Viewport } from '../../pan-zoom/index.ts';
import { type Arrangement, type PlacedNode, touches } from '../scene/arrangement.ts';
import type { MapViewport } from '../scene/viewport-memory.ts';

const MARGIN = 40;
/** The bars at the top and at the bottom of the view cover as much. */
const ABOVE = 96;
const BELOW = 60;
/** Cards can be read from this scale on. */
const READABLE = 0.5;
/** The smallest scale at which a map is shown whole when it is opened. */
const WHOLE = 0.55;
const NARROW_MARGIN = 20;
const FIRST = 0.9;

/** How a map is first seen: whole when it can be read then, else from its top card on. */
export function openingView(camera: Camera, { bounds, nodes, byId }: Arrangement, remembered?: MapViewport): Viewport {
  if (remembered) {
    const { card } = remembered;
    const box = card && byId.get(card.node)?.box;
    const { zoom } = remembered;
    const view = box ? { x: card.x - box.x * zoom, y: card.y - box.y * zoom, zoom } : remembered;
    const sight = sightIn(view, camera.size);
    if (nodes.some((node) => touches(node.box, sight))) return view;
  }
  const whole = camera.viewOf(bounds, 1, 0, NARROW_MARGIN);
  const [root] = nodes;
  if (whole.zoom >= WHOLE || !root) return whole;
  return { x: MARGIN - root.box.x * FIRST, y: camera.size.h / 2 - (root.box.y + root.box.h / 2) * FIRST, zoom: FIRST };
}

/** Moves the view just so far that a card is in it and can be read. */
export function bringIntoView(camera: Camera, { box }: PlacedNode, least = READABLE): void {
  const { w, h } = camera.size;
  const { view } = camera;
  if (view.zoom < least) {
    const zoom = Math.max(least, FIRST);
    camera.glideTo({ x: w / 2 - (box.x + box.w / 2) * zoom, y: h / 2 - (box.y + box.h / 2) * zoom, zoom });
    return;
  }
  const shift = (at: number, size: number, room: number, before = MARGIN, after = MARGIN) => {
    if (size > room - before - after || at < before) return before - at;
    return Math.min(0, room - after - at - size);
  };
  const { x, y, zoom } = view;
  const dx = shift(box.x * zoom + x, box.w * zoom, w);
  const dy = shift(box.y * zoom + y, box.h * zoom, h, ABOVE, BELOW);
  if (Math.abs(dx) >= 1 || Math.abs(dy) >= 1) camera.glideTo({ x: x + dx, y: y + dy, zoom });
}
