import type { ControlPointRow } from './rows.ts';

export type CurvePoint = Pick<ControlPointRow, 'tick' | 'value' | 'interp'>;

/**
 * Slope of a smooth curve at a point: that of the line between its neighbours, flat at the ends, at turning points and
 * beside a gap.
 */
function tangent(points: readonly CurvePoint[], index: number): number {
  const before = points[index - 1];
  const here = points[index];
  const after = points[index + 1];
  if (!before || !after || before.interp === 'gap' || here.interp === 'gap') return 0;
  const turns = (here.value - before.value) * (after.value - here.value) <= 0;
  return turns ? 0 : (after.value - before.value) / (after.tick - before.tick);
}

/** The last point at or before a tick; -1 before the first. */
export function pointBefore(points: readonly CurvePoint[], tick: number): number {
  let low = -1;
  let high = points.length - 1;
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (points[middle].tick <= tick) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** What a lane says at a tick: the one function by which curves are drawn, played and rendered. */
export function valueAtTick(points: readonly CurvePoint[], tick: number): number | undefined {
  const index = pointBefore(points, tick);
  const a = points[index];
  if (!a) return undefined;
  if (a.tick === tick) return a.value;
  if (a.interp === 'gap') return undefined;
  const b = points[index + 1];
  if (!b || a.interp === 'step') return a.value;
  const length = b.tick - a.tick;
  const u = (tick - a.tick) / length;
  if (a.interp === 'linear') return a.value + (b.value - a.value) * u;
  if (a.interp !== 'smooth') return undefined;
  const uu = u * u;
  const uuu = uu * u;
  const value =
    (2 * uuu - 3 * uu + 1) * a.value +
    (uuu - 2 * uu + u) * length * tangent(points, index) +
    (3 * uu - 2 * uuu) * b.value +
    (uuu - uu) * length * tangent(points, index + 1);
  return Math.min(Math.max(value, Math.min(a.value, b.value)), Math.max(a.value, b.value));
}
