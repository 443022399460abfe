import type { Stroke } from './documents.ts';

export type Bounds = [minX: number, minY: number, maxX: number, maxY: number];

const round = (value: number, scale: number): number => Math.round(value * scale) / scale || 0;

/** The stroke with its numbers rounded to so many decimals. */
export function roundStroke(stroke: Stroke, digits: number): Stroke {
  const scale = 10 ** digits;
  return { ...stroke, size: round(stroke.size, scale), pts: stroke.pts.map((value) => round(value, scale)) };
}

/** The box around a stroke's points, without its width; inside out when it has none. */
export function strokeBounds(stroke: Pick<Stroke, 'pts'>): Bounds {
  const bounds: Bounds = [Infinity, Infinity, -Infinity, -Infinity];
  const { pts } = stroke;
  for (let i = 0; i + 1 < pts.length; i += 3) {
    const x = pts[i]!;
    const y = pts[i + 1]!;
    if (x < bounds[0]) bounds[0] = x;
    if (y < bounds[1]) bounds[1] = y;
    if (x > bounds[2]) bounds[2] = x;
    if (y > bounds[3]) bounds[3] = y;
  }
  return bounds;
}

/** How much the pressure may be off along a straight stretch. */
const PRESSURE_TOLERANCE = 0.05;

/** The points without those that the line between their neighbours passes within the tolerance. */
export function thinPoints(pts: number[], tolerance: number): number[] {
  const count = Math.floor(pts.length / 3);
  if (count < 3) return pts;
  const keep = new Uint8Array(count);
  keep[0] = 1;
  keep[count - 1] = 1;
  const stretches: [from: number, to: number][] = [[0, count - 1]];
  for (let stretch = stretches.pop(); stretch; stretch = stretches.pop()) {
    const [from, to] = stretch;
    const farthest = findFarthest(pts, from, to, tolerance);
    if (farthest < 0) continue;
    keep[farthest] = 1;
    stretches.push([from, farthest], [farthest, to]);
  }
  return pts.filter((_, at) => keep[Math.floor(at / 3)]);
}

/** The point that a straight line from one point to another misses most; -1 when it misses none. */
function findFarthest(pts: number[], from: number, to: number, tolerance: number): number {
  const [x, y, pressure] = pts.slice(from * 3, from * 3 + 3) as [number, number, number];
  const [endX, endY, endPressure] = pts.slice(to * 3, to * 3 + 3) as [number, number, number];
  const length = (endX - x) ** 2 + (endY - y) ** 2;
  let worst = 1;
  let found = -1;
  for (let i = from + 1; i < to; i++) {
    const dx = pts[i * 3]! - x;
    const dy = pts[i * 3 + 1]! - y;
    const along = length ? Math.min(1, Math.max(0, (dx * (endX - x) + dy * (endY - y)) / length)) : 0;
    const distance = Math.hypot(dx - along * (endX - x), dy - along * (endY - y));
    const off = Math.abs(pts[i * 3 + 2]! - pressure - along * (endPressure - pressure));
    const miss = Math.max(distance / tolerance, off / PRESSURE_TOLERANCE);
    if (miss > worst) {
      worst = miss;
      found = i;
    }
  }
  return found;
}
