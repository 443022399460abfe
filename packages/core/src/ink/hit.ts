import { newId } from '../formats/index.ts';
import type { Stroke } from './documents.ts';
import { type Bounds, roundStroke, strokeBounds, thinPoints } from './strokes.ts';

const known = new WeakMap<number[], Bounds>();

function boundsOf(stroke: Stroke): Bounds {
  const bounds = known.get(stroke.pts) ?? strokeBounds(stroke);
  known.set(stroke.pts, bounds);
  return bounds;
}

function distanceToSegment(x: number, y: number, pts: number[], from: number, to: number): number {
  const [startX, startY] = [pts[from]!, pts[from + 1]!];
  const [dx, dy] = [pts[to]! - startX, pts[to + 1]! - startY];
  const along = Math.min(1, Math.max(0, ((x - startX) * dx + (y - startY) * dy) / (dx * dx + dy * dy || 1)));
  return Math.hypot(x - startX - along * dx, y - startY - along * dy);
}

/** Whether one of the points (x, y, x, y, …) comes within the tolerance of the stroke's edge. */
export function strokeHit(stroke: Stroke, points: number[], tolerance: number): boolean {
  const { pts, size } = stroke;
  const reach = tolerance + size / 2;
  const bounds = boundsOf(stroke);
  for (let at = 0; at + 1 < points.length; at += 2) {
    const x = points[at]!;
    const y = points[at + 1]!;
    if (x < bounds[0] - reach || x > bounds[2] + reach || y < bounds[1] - reach || y > bounds[3] + reach) continue;
    for (let i = 0; i + 1 < pts.length; i += 3)
      if (distanceToSegment(x, y, pts, Math.max(0, i - 3), i) <= reach) return true;
  }
  return false;
}

/** The points with more between them, so that no two neighbours are farther apart than `step`. */
function densified(pts: number[], step: number): [x: number, y: number, pressure: number][] {
  const dense: [number, number, number][] = [[pts[0]!, pts[1]!, pts[2] ?? 1]];
  for (let i = 3; i + 2 < pts.length; i += 3) {
    const steps = Math.ceil(Math.hypot(pts[i]! - pts[i - 3]!, pts[i + 1]! - pts[i - 2]!) / step);
    for (let done = 1; done <= steps; done++) {
      const between = (axis: number) => pts[i - 3 + axis]! + ((pts[i + axis]! - pts[i - 3 + axis]!) * done) / steps;
      dense.push([between(0), between(1), between(2)]);
    }
  }
  return dense;
}

/** What an eraser of this radius at the points leaves of a stroke, as new strokes; null when it takes nothing. */
export function cutStroke(stroke: Stroke, points: number[], radius: number): Stroke[] | null {
  if (!strokeHit(stroke, points, radius)) return null;
  const reach = radius + stroke.size / 2;
  const isErased = (x: number, y: number) =>
    points.some((value, at) => at % 2 === 0 && Math.hypot(value - x, points[at + 1]! - y) <= reach);
  const runs: number[][] = [[]];
  for (const point of densified(stroke.pts, reach / 4)) {
    if (isErased(point[0], point[1])) runs.push([]);
    else runs.at(-1)!.push(...point);
  }
  if (runs.length === 1) return null;
  return runs
    .filter((run) => run.length > 3)
    .map((run) => roundStroke({ ...stroke, id: newId(), pts: thinPoints(run, 0.00003) }, 5));
}

/** Whether a point lies in a polygon (x, y, x, y, …), by the even-odd rule. */
export function insidePolygon(x: number, y: number, polygon: number[]): boolean {
  let inside = false;
  for (let i = 0, j = polygon.length - 2; i + 1 < polygon.length; j = i, i += 2) {
    const [x0, y0, x1, y1] = [polygon[j]!, polygon[j + 1]!, polygon[i]!, polygon[i + 1]!];
    if (y0 > y !== y1 > y && x < x0 + ((y - y0) * (x1 - x0)) / (y1 - y0)) inside = !inside;
  }
  return inside;
}
