import { type ControlPointRow, type NewPoint, pointBefore, valueAtTick } from '@lumivane/core/music';

type Points = readonly ControlPointRow[];

/** Its edit is on the way: the song has not named it yet. */
export const isUnnamed = ({ id }: Pick<ControlPointRow, 'id'>): boolean => id.startsWith('~');

export interface NoteSpan {
  start: number;
  end: number;
}

export interface PointsChange {
  remove: string[];
  add: NewPoint[];
}

/** Stretches in which a lane bends the pitch. Each but an open last one ends with a gap, behind which all is sung as written. */
function closedBends(points: Points): Points[] {
  const bends: Points[] = [];
  let from = 0;
  points.forEach(({ interp }, at) => {
    if (interp !== 'gap') return;
    bends.push(points.slice(from, at + 1));
    from = at + 1;
  });
  return bends;
}

/** A new point bends the note it lies on, and leaves what comes before and after that note as it was. */
export function addedPoint(
  points: Points,
  { tick, value }: Pick<NewPoint, 'tick' | 'value'>,
  note: NoteSpan,
): PointsChange {
  const at = pointBefore(points, tick);
  const before = points[at];
  const after = points[at + 1];
  if (before?.tick === tick && isUnnamed(before)) return { remove: [], add: [] };
  if (before?.tick === tick) return { remove: [before.id], add: [{ tick, value, interp: before.interp }] };
  const isSilent = !before || before.interp === 'gap';
  const remove: string[] = [];
  const add: NewPoint[] = [];
  if (isSilent && before && before.tick >= note.start && before.value === 0 && !isUnnamed(before)) {
    remove.push(before.id);
    add.push({ tick: before.tick, value: 0, interp: 'smooth' });
  } else if (isSilent || (!after && before.tick < note.start)) {
    const start = Math.max(note.start, before ? before.tick + 1 : 0);
    if (start < tick) add.push({ tick: start, value: valueAtTick(points, start) ?? 0, interp: 'smooth' });
  }
  add.push({ tick, value, interp: 'smooth' });
  if (after && (!isSilent || after.tick <= note.end)) return { remove, add };
  const end = Math.max(note.end, tick + 1);
  const held = valueAtTick(points, end);
  add.push(held === undefined ? { tick: end, value: 0, interp: 'gap' } : { tick: end, value: held, interp: 'smooth' });
  return { remove, add };
}

/** What else changes when points go: a bend that is flat now goes with them, and one that loses its end gets another. */
export function removedPoints(points: Points, ids: ReadonlySet<string>): PointsChange {
  const remove = new Set(ids);
  const add: NewPoint[] = [];
  for (const bend of closedBends(points)) {
    const rest = bend.filter(({ id }) => !ids.has(id));
    const last = rest.at(-1);
    if (!last || rest.length === bend.length) continue;
    if (rest.every(({ value }) => value === 0)) for (const { id } of rest) remove.add(id);
    else if (last.interp !== 'gap') {
      remove.add(last.id);
      add.push({ tick: last.tick, value: last.value, interp: 'gap' });
    }
  }
  return { remove: [...remove], add };
}

/** How far points may move without leaving their bend open. */
export function shiftWithinBends(points: Points, ids: ReadonlySet<string>, ticks: number): number {
  let least = Number.NEGATIVE_INFINITY;
  let most = Number.POSITIVE_INFINITY;
  for (const bend of closedBends(points)) {
    const end = bend.at(-1)!;
    const isHeld = ids.has(end.id);
    for (const { id, tick } of bend) {
      if (ids.has(id) === isHeld) continue;
      const room = Math.max(0, end.tick - tick - 1);
      if (isHeld) least = Math.max(least, -room);
      else most = Math.min(most, room);
    }
  }
  return Math.min(Math.max(ticks, least), most);
}
