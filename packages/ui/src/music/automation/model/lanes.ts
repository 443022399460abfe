import { type ControlPointRow, type CurvePoint, type LaneRow, pointBefore, valueAtTick } from '@lumivane/core/music';
import { sharedEnds } from '@lumivane/core/text';
import type { ProjectMirror } from '@lumivane/tessik-client/mirror';
import { laneKeyOf, laneOwnerOf } from './targets.ts';

export interface LaneIndex {
  /** Strip or track, then lane key. */
  byOwner: ReadonlyMap<string, ReadonlyMap<string, LaneRow>>;
  /** By lane, sorted by tick. */
  pts: ReadonlyMap<string, readonly ControlPointRow[]>;
}

const kept = new WeakMap<ProjectMirror, { key: string; index: LaneIndex }>();

/** All lanes of a song with their points; the same object until one of them changes. */
export function laneIndex(mirror: ProjectMirror): LaneIndex {
  const key = `${mirror.tableRevision('lanes')}:${mirror.tableRevision('controlPoints')}`;
  const known = kept.get(mirror);
  if (known?.key === key) return known.index;
  const byOwner = new Map<string, Map<string, LaneRow>>();
  for (const lane of mirror.list('lanes')) {
    if (!lane.target) continue;
    const owner = laneOwnerOf(lane.target);
    const lanes = byOwner.get(owner) ?? new Map<string, LaneRow>();
    byOwner.set(owner, lanes.set(laneKeyOf(lane.target), lane));
  }
  const pts = Map.groupBy(mirror.list('controlPoints').filter(Boolean), ({ laneId }) => laneId);
  // The list comes by id and the sort is stable, so points of one tick keep that order.
  for (const points of pts.values()) points.sort((a, b) => a.tick - b.tick);
  const index = { byOwner, pts };
  kept.set(mirror, { key, index });
  return index;
}

/** Polylines of a lane within a stretch of time, each a flat list of tick and value. `runs` is emptied and used again. */
export function curveRuns(
  points: readonly CurvePoint[],
  start: number,
  end: number,
  step: number,
  runs: number[][],
): number[][] {
  runs.length = 0;
  const stride = Math.max(step, 1e-6);
  let run: number[] = [];
  const finish = () => {
    if (run.length > 0) runs.push(run);
    run = [];
  };
  for (let index = Math.max(0, pointBefore(points, start)); index < points.length; index++) {
    const here = points[index];
    const next = points[index + 1];
    run.push(here.tick, here.value);
    // The first point beyond the end still has its line there.
    if (here.tick > end) break;
    if (here.interp === 'gap') finish();
    else if (!next) run.push(Math.max(here.tick, end), here.value);
    else if (here.interp === 'step') run.push(next.tick, here.value);
    else if (here.interp === 'smooth') {
      const from = Math.max(here.tick, start - stride);
      const to = Math.min(next.tick, end + stride);
      for (let tick = Math.ceil(from / stride) * stride; tick < to; tick += stride)
        if (tick > here.tick) run.push(tick, valueAtTick(points, tick) ?? here.value);
    }
  }
  finish();
  return runs;
}

interface LaneLook {
  /** Those that stay are the same objects in both states. */
  points: readonly CurvePoint[];
  /** The selected stretch. */
  range?: readonly [number, number] | null;
}

/** The stretch of time in which two states of a lane look different; an empty one when they don't. */
export function changedStretch(before: LaneLook, now: LaneLook): [number, number] {
  const edges: number[] = [];
  if (before.points !== now.points) {
    const { points } = now;
    const [start, end] = sharedEnds(before.points, points);
    // A smooth line bends with the point after the next.
    edges.push(points[start - 2]?.tick ?? -Infinity, points[points.length - end + 1]?.tick ?? Infinity);
  }
  edges.push(...movedEdges(before.range, now.range));
  return [Math.min(...edges), Math.max(...edges)];
}

function movedEdges(before: LaneLook['range'], now: LaneLook['range']): readonly number[] {
  if (!before || !now) return before ?? now ?? [];
  return [0, 1].flatMap((side) => (before[side] === now[side] ? [] : [before[side], now[side]]));
}

/** Differs as soon as somebody changes one of the points. */
export const signatureOf = (points: readonly ControlPointRow[], ids: ReadonlySet<string>): string =>
  points.flatMap(({ id, tick, value, interp }) => (ids.has(id) ? `${id} ${tick} ${value} ${interp}` : [])).join();

const places = new WeakMap<readonly ControlPointRow[], { ids: ReadonlySet<string>; found: readonly number[] }>();

/** Where these points stand in their lane. A gesture asks for the same ones in every frame. */
export function placesOf(points: readonly ControlPointRow[], ids: ReadonlySet<string>): readonly number[] {
  const known = places.get(points);
  if (known?.ids === ids) return known.found;
  const found = points.flatMap(({ id }, index) => (ids.has(id) ? index : []));
  places.set(points, { ids, found });
  return found;
}

/** How far selected points can go in time without passing one that stays. */
export function shiftLimits(points: readonly ControlPointRow[], selected: ReadonlySet<string>): [number, number] {
  let least = -Infinity;
  let most = Infinity;
  for (const index of placesOf(points, selected)) {
    const point = points[index];
    const before = points[index - 1];
    const after = points[index + 1];
    if (!before) least = Math.max(least, -point.tick);
    else if (!selected.has(before.id)) least = Math.max(least, Math.min(0, before.tick + 1 - point.tick));
    if (after && !selected.has(after.id)) most = Math.min(most, Math.max(0, after.tick - 1 - point.tick));
  }
  return [least, most];
}
