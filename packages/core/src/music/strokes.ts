/** A point of a drawn curve. */
export interface TrailPoint {
  tick: number;
  value: number;
}

/** One value for each whole tick, the last one drawn, in order. */
export function trailByTick(trail: readonly TrailPoint[]): TrailPoint[] {
  const values = new Map(trail.map(({ tick, value }) => [Math.max(0, Math.round(tick)), value]));
  return [...values].map(([tick, value]) => ({ tick, value })).sort((a, b) => a.tick - b.tick);
}

/** Adding zero makes 0 of -0, which no file can tell from it. */
const tenth = (value: number) => Math.round(value * 10) / 10 + 0;

/** Ramer-Douglas-Peucker over value distances. */
function significant(points: readonly TrailPoint[], tolerance: number): TrailPoint[] {
  const stays = new Set([0, points.length - 1]);
  const spans = [[0, points.length - 1]];
  for (let span = spans.pop(); span; span = spans.pop()) {
    const [from, to] = span;
    const a = points[from];
    const b = points[to];
    let farthest = -1;
    let most = tolerance;
    for (let index = from + 1; index < to; index++) {
      const { tick, value } = points[index];
      const line = a.value + ((b.value - a.value) * (tick - a.tick)) / (b.tick - a.tick);
      const distance = Math.abs(value - line);
      if (distance <= most) continue;
      most = distance;
      farthest = index;
    }
    if (farthest < 0) continue;
    stays.add(farthest);
    spans.push([from, farthest], [farthest, to]);
  }
  return points.filter((_, index) => stays.has(index));
}

/** Fewer points for a drawn stroke, as close to it as their number allows. */
export function thinDrawnPoints(trail: readonly TrailPoint[], tolerance = 3, cap = 256): TrailPoint[] {
  const points = trailByTick(trail.filter(({ tick, value }) => Number.isFinite(tick) && Number.isFinite(value)));
  const rounded = (list: readonly TrailPoint[]) => list.map(({ tick, value }) => ({ tick, value: tenth(value) }));
  if (points.length <= 2) return rounded(points);
  for (let allowed = tolerance; ; allowed *= 2) {
    const rest = significant(points, allowed);
    if (rest.length <= cap || allowed > 4800) return rounded(rest);
  }
}
