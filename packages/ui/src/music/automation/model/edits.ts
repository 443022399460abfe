/*
 * Turns gestures on a lane into commands with a label, without sending them or touching the points
 * passed in. Pencil strokes and lines replace a whole range, while moves and scalings send only
 * the fields that differ. An undefined result means that there is nothing to commit. movedPoints
 * and afterEdit work out how the lane will look, so a gesture can be shown before it is stored.
 */
import { tx } from '@lumivane/core/i18n';
import {
  type AutomationTarget,
  type Command,
  type ControlPointRow,
  type NewPoint,
  type TrailPoint,
  trailByTick,
} from '@lumivane/core/music';
import { placesOf } from './lanes.ts';
import type { LaneSpec } from './targets.ts';

export interface LaneEdit {
  commands: Command[];
  label: string;
  /** Fails when the song has moved on since. */
  snapshot: true;
}

const edit = (command: Command, label: string): LaneEdit => ({ commands: [command], label, snapshot: true });

/**
 * `last` is the tick of the last point; the command's end is exclusive, so without the + 1 an old
 * point on that tick would stay beside the new one.
 */
const replace = (target: AutomationTarget, startTick: number, last: number, points: NewPoint[]): LaneEdit =>
  edit({ cmd: 'replaceLaneRange', target, startTick, endTick: last + 1, points }, tx('画自动化'));

/** What a stroke of the pencil makes of the lane below it. */
export function strokeEdit(
  target: AutomationTarget,
  spec: LaneSpec,
  trail: readonly TrailPoint[],
  spacing: number,
): LaneEdit | undefined {
  const drawn = trailByTick(trail);
  const first = drawn[0];
  const last = drawn.at(-1);
  if (!first || !last) return undefined;
  if (spec.toggle) {
    if (last.tick <= first.tick) return undefined;
    // The value at the press counts, whichever way the stroke went, so this reads the raw trail
    // and not the sorted one. Drawing from 960 back to 480 with 1 at the press sets 1 at 480 and
    // returns to 0 at 960.
    const value = spec.normalize(trail[0].value);
    return replace(target, first.tick, last.tick, [
      { tick: first.tick, value, interp: 'step' },
      { tick: last.tick, value: 1 - value, interp: 'step' },
    ]);
  }
  const apart = Math.max(1, spacing);
  // The first point passes whatever the spacing, and the last is kept even when too close. With a
  // spacing of 10, ticks 0, 4, 10, 15, 22, 25 leave 0, 10, 22, 25.
  let taken = -Infinity;
  const points = drawn.filter((point) => {
    if (point !== last && point.tick - taken < apart) return false;
    taken = point.tick;
    return true;
  });
  return replace(
    target,
    first.tick,
    last.tick,
    points.map(({ tick, value }) => ({ tick, value: spec.normalize(value), interp: spec.interp })),
  );
}

/** A straight line from the press `a` to the release `b`. */
export function lineEdit(target: AutomationTarget, spec: LaneSpec, a: TrailPoint, b: TrailPoint): LaneEdit | undefined {
  const [start, end] = a.tick <= b.tick ? [a, b] : [b, a];
  const from = Math.round(start.tick);
  const to = Math.round(end.tick);
  // Also true when both ends round to the same tick, as a line needs two points.
  if (to <= from) return undefined;
  // Passed in the order of press and release, because strokeEdit takes its value from the first.
  if (spec.toggle) return strokeEdit(target, spec, [a, b], 1);
  // The first point is linear even where the lane's own way is smooth, or the line would bend. The
  // last has the lane's own interpolation, which shapes what follows it.
  return replace(target, from, to, [
    { tick: from, value: spec.normalize(start.value), interp: spec.interp === 'step' ? 'step' : 'linear' },
    { tick: to, value: spec.normalize(end.value), interp: spec.interp },
  ]);
}

export const addPointEdit = (target: AutomationTarget, spec: LaneSpec, { tick, value }: TrailPoint): LaneEdit => {
  const point = { tick: Math.max(0, Math.round(tick)), value: spec.normalize(value), interp: spec.interp };
  return edit({ cmd: 'addPoints', target, points: [point] }, tx('加自动化点'));
};

export const deletePointsEdit = (pointIds: string[]): LaneEdit =>
  edit({ cmd: 'deletePoints', pointIds }, tx('删除自动化点'));

export interface PointsMove {
  ticks?: number;
  /** As a share of the lane's height, upwards. */
  value?: number;
  /** Stretches values away from the lane's default. */
  factor?: number;
}

/** The lane with its selected points moved; the others stay the same objects. */
export function movedPoints(
  spec: LaneSpec,
  points: readonly ControlPointRow[],
  selected: ReadonlySet<string>,
  { ticks = 0, value = 0, factor }: PointsMove,
): ControlPointRow[] {
  // The order stays that of `points` and isn't sorted again, so pointsEdit can compare the two
  // lists index by index.
  const moved = [...points];
  for (const index of placesOf(points, selected)) {
    const point = points[index];
    // With a default of 0 and a factor of 2, -6 becomes -12, which normalize then fits to the
    // lane.
    const scaled = factor === undefined ? point.value : spec.default + (point.value - spec.default) * factor;
    // A move in time alone passes the value on as it is, since normalizing could change it.
    const next = {
      ...point,
      tick: Math.max(0, Math.round(point.tick + ticks)),
      value: factor === undefined && value === 0 ? point.value : spec.normalize(scaled + value * (spec.max - spec.min)),
    };
    // A selected point that ends where it began keeps its object too, so comparing by identity
    // finds only real changes.
    if (next.tick !== point.tick || next.value !== point.value) moved[index] = next;
  }
  return moved;
}

export const pointsLabel = ({ ticks, factor }: PointsMove): string =>
  factor !== undefined ? tx('按比例缩放') : ticks ? tx('改自动化点') : tx('上下拉');

export function pointsEdit(
  spec: LaneSpec,
  points: readonly ControlPointRow[],
  selected: ReadonlySet<string>,
  move: PointsMove,
  label?: string,
): LaneEdit | undefined {
  const edits = movedPoints(spec, points, selected, move).flatMap((point, index) => {
    const { tick, value } = points[index];
    if (point.tick === tick && point.value === value) return [];
    // Carries only what differs, so a shift in time doesn't write the value again.
    return {
      pointId: point.id,
      ...(point.tick !== tick && { tick: point.tick }),
      ...(point.value !== value && { value: point.value }),
    };
  });
  if (edits.length === 0) return undefined;
  return edit({ cmd: 'updatePoints', edits }, label ?? pointsLabel(move));
}

/** A lane as an edit will leave it; new points get ids that no song has. */
export function afterEdit(points: readonly ControlPointRow[], { commands }: LaneEdit): ControlPointRow[] {
  // A copy, because the steps below push and sort in place and the list passed in may be shared
  // through laneIndex.
  let rest = [...points];
  for (const command of commands) {
    if (command.cmd === 'deletePoints') rest = rest.filter(({ id }) => !command.pointIds.includes(id));
    if (command.cmd === 'replaceLaneRange')
      rest = rest.filter(({ tick }) => tick < command.startTick || tick >= command.endTick);
    if (command.cmd === 'replaceLaneRange' || command.cmd === 'addPoints')
      rest.push(...command.points.map((point) => ({ ...point, id: `~${point.tick}`, laneId: '' })));
  }
  // The sort is stable, so on a shared tick new points come after those that were there.
  return rest.sort((a, b) => a.tick - b.tick);
}

const tenth = (value: number) => Math.round(value * 10) / 10;

/** Draws the selected points towards their neighbours. */
export function smoothPointValues(
  points: readonly ControlPointRow[],
  selected: ReadonlySet<string>,
): { pointId: string; value: number }[] {
  return points.flatMap((point, index) => {
    if (!selected.has(point.id)) return [];
    // Taken from the unchanged list, selected or not, so the result doesn't depend on the order of
    // the points. The ends of the lane have one neighbour.
    const neighbours = [points[index - 1], points[index + 1]].filter(Boolean);
    const sum = neighbours.reduce((total, { value }) => total + value, 2 * point.value);
    // The point itself counts twice: 20 between 10 and 40 gives (10 + 40 + 2 * 20) / 4 = 22.5.
    const value = tenth(sum / (neighbours.length + 2));
    // Leaves out changes too small to matter after rounding, and a lone point, which could only be
    // rounded.
    return Math.abs(value - point.value) >= 0.05 && neighbours.length > 0 ? { pointId: point.id, value } : [];
  });
}
