import type { PageRect } from '@lumivane/core/formats';
import type { Viewport } from '../pan-zoom/index.ts';
import { INK_UNITS } from '../reading/index.ts';

/** The canvas point at a view's top left corner, and the zoom. */
export interface InkView {
  x: number;
  y: number;
  z: number;
}

export const [LEAST_ZOOM, MOST_ZOOM] = [0.02, 6];
const ROOM = 1.15;

export const toViewport = ({ x, y, z }: InkView): Viewport => ({
  x: -x * INK_UNITS * z,
  y: -y * INK_UNITS * z,
  zoom: z,
});
export const toInkView = ({ x, y, zoom }: Viewport): InkView => ({
  x: -x / (INK_UNITS * zoom),
  y: -y / (INK_UNITS * zoom),
  z: zoom,
});

/** The view that has a part of the canvas in its middle, with some room around it. */
export function fitInk(rect: PageRect | null, view: { w: number; h: number }, most = MOST_ZOOM): InkView {
  if (!rect || view.w === 0) return { x: 0, y: 0, z: 1 };
  const [x, y, w, h] = rect;
  const fitting = Math.min(view.w / (w * INK_UNITS * ROOM), view.h / (h * INK_UNITS * ROOM));
  const z = Math.max(LEAST_ZOOM, Math.min(most, fitting));
  return { x: x + w / 2 - view.w / (2 * INK_UNITS * z), y: y + h / 2 - view.h / (2 * INK_UNITS * z), z };
}
