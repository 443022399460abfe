/*
 * Turns strokes into paths and paints them on a canvas, either one the caller supplies or one made
 * here for a PNG. The PNG route picks the strokes that reach into its rectangle and hands them to
 * the same painter. That painter takes its paths from a cache keyed by the stroke object, so a
 * changed stroke must be a new object: one altered in place would keep its old shape.
 */
import type { PageRect } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type Stroke, strokeOutline } from '@lumivane/core/ink';
import { isDarkPaper } from '../paper/paper.ts';
import { inkColor } from '../tools/palette.ts';
import { overlap, strokeRect } from './content.ts';

export const MARKER_OPACITY = 0.4;
const LONGEST_SIDE = 2400;

const paths = new WeakMap<Stroke, string>();

/** `strokeOutline`, worked out once for each stroke. */
export function pathOf(stroke: Stroke): string {
  const path = paths.get(stroke) ?? strokeOutline(stroke);
  paths.set(stroke, path);
  return path;
}

/** Draws strokes on a canvas whose transform is in document units. */
export function drawStrokes(
  context: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D,
  strokes: readonly Stroke[],
  { onDark = false, multiply = !onDark }: { onDark?: boolean; multiply?: boolean } = {},
): void {
  context.save();
  context.lineCap = 'round';
  context.lineJoin = 'round';
  for (const stroke of strokes) {
    const isMarker = stroke.tool === 'marker';
    const path = new Path2D(pathOf(stroke));
    context.globalAlpha = isMarker ? MARKER_OPACITY : 1;
    // Multiplying darkens what lies beneath, which suits light paper; on dark paper the marker
    // would hardly show, so there it is laid over by default.
    context.globalCompositeOperation = isMarker && multiply ? 'multiply' : 'source-over';
    context.fillStyle = inkColor(stroke.color, onDark);
    context.strokeStyle = context.fillStyle;
    context.lineWidth = stroke.size;
    // A pen's path already contains its width and is filled, whereas a marker's gets its width
    // from `lineWidth`.
    if (isMarker) context.stroke(path);
    else context.fill(path);
  }
  context.restore();
}

/** A part of a page or canvas as a PNG picture, at most 2400 pixels a side. */
export async function renderInkRegion(
  strokes: readonly Stroke[],
  rect: PageRect,
  pixelsPerUnit: number,
  background: string,
): Promise<Uint8Array> {
  const [x, y, w, h] = rect;
  // A region 800 units wide at 4 pixels per unit would need 3200 pixels, so the scale drops to
  // 2400 / 800 = 3.
  const scale = Math.min(pixelsPerUnit, LONGEST_SIDE / Math.max(w, h));
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(w * scale));
  canvas.height = Math.max(1, Math.round(h * scale));
  const context = canvas.getContext('2d')!;
  context.fillStyle = background;
  context.fillRect(0, 0, canvas.width, canvas.height);
  // Moves the rectangle's corner to pixel 0, 0. The background is filled before this, while
  // coordinates are still plain pixels.
  context.setTransform(scale, 0, 0, scale, -x * scale, -y * scale);
  const inside = strokes.filter((stroke) => overlap(strokeRect(stroke, stroke.size), rect));
  drawStrokes(context, inside, { onDark: isDarkPaper(background) });
  const png = await new Promise<Blob | null>((encoded) => canvas.toBlob(encoded, 'image/png'));
  if (!png) throw new Error(tx('截图失败'));
  return new Uint8Array(await png.arrayBuffer());
}
