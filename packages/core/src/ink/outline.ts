/*
 * Turns a stroke's points into a closed SVG shape. `strokeOutline` first has `resampleStroke` fill
 * in points along a curve, then sets two edges off from them by the radius at each point and joins
 * the edges with round caps.
 */
import type { Stroke } from './documents.ts';

const TENSION = 0.04;
const MOST_SAMPLES = 12;
/**
 * The smallest radius that five decimals don't round to zero.
 */
const LEAST_RADIUS = 0.00001;

/** The points along a cardinal spline through the given ones, about half a stroke's size apart. */
export function resampleStroke(pts: number[], size: number): number[] {
  const count = Math.floor(pts.length / 3);
  if (count < 3) return pts;
  // Clamping lets the end points stand in for the missing neighbours of the first and last
  // stretch.
  const at = (point: number, axis: number) => pts[Math.min(count - 1, Math.max(0, point)) * 3 + axis] ?? 0;
  const s = TENSION;
  const samples: number[] = [];
  for (let i = 0; i < count - 1; i++) {
    const length = Math.hypot(at(i + 1, 0) - at(i, 0), at(i + 1, 1) - at(i, 1));
    // At size 0.002, a length of 0.0105 gives 10 steps, while 0.1 would give 100 and is held to
    // 12.
    const steps = Math.min(MOST_SAMPLES, Math.max(1, Math.floor(length / (size * 0.5 || 1))));
    for (let step = 0; step < steps; step++) {
      const h = step / steps;
      const h2 = h * h;
      const h3 = h2 * h;
      // The four weights add up to 1, and at `h` 0 only `from` counts, so the curve passes through
      // each given point.
      const before = -s * h3 + 2 * s * h2 - s * h;
      const from = (2 - s) * h3 + (s - 3) * h2 + 1;
      const to = (s - 2) * h3 + (3 - 2 * s) * h2 + s * h;
      const after = s * h3 - s * h2;
      for (let axis = 0; axis < 3; axis++)
        samples.push(before * at(i - 1, axis) + from * at(i, axis) + to * at(i + 1, axis) + after * at(i + 2, axis));
    }
  }
  // `h` stays below 1, so the last point has to be added here.
  samples.push(at(count - 1, 0), at(count - 1, 1), at(count - 1, 2));
  return samples;
}

const pair = (x: number, y: number): string => `${x.toFixed(5)} ${y.toFixed(5)}`;

/** The stroke's shape as SVG path data, as wide at each point as the pressure there. Empty without points. */
export function strokeOutline({ pts: given, size }: Pick<Stroke, 'pts' | 'size'>): string {
  const pts = resampleStroke(given, size);
  // The added 1 admits a last point without pressure.
  const count = Math.floor((pts.length + 1) / 3);
  if (count === 0) return '';
  const x = (point: number) => Number(pts[point * 3]) || 0;
  const y = (point: number) => Number(pts[point * 3 + 1]) || 0;
  // Pressure 0 or none counts as 1; size 0.002 at pressure 0.7 gives 0.0007.
  const radius = (point: number) => Math.max(LEAST_RADIUS, (size * (pts[point * 3 + 2] || 1)) / 2 || 0);
  if (count === 1) {
    const r = radius(0);
    // Two half circles, because SVG draws no arc that ends where it starts.
    const half = (dx: number) => `a${pair(r, r)} 0 1 0 ${pair(dx, 0)}`;
    return `M${pair(x(0) - r, y(0))}${half(2 * r)}${half(-2 * r)}Z`;
  }
  const left: string[] = [];
  const right: string[] = [];
  for (let i = 0; i < count; i++) {
    const from = Math.max(0, i - 1);
    const to = Math.min(count - 1, i + 1);
    const dx = x(to) - x(from);
    const dy = y(to) - y(from);
    const reach = radius(i) / (Math.hypot(dx, dy) || 1);
    left.push(pair(x(i) - dy * reach, y(i) + dx * reach));
    right.push(pair(x(i) + dy * reach, y(i) - dx * reach));
  }
  const cap = (point: number) => `A${pair(radius(point), radius(point))} 0 0 0 `;
  // Out along one edge and back along the other, hence the reversal.
  return `M${left.join('L')}${cap(count - 1)}${right.reverse().join('L')}${cap(0)}${left[0]}Z`;
}
