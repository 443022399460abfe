/*
 * Turns pointer positions over the notes and the velocity lane into gesture values, without
 * changing the song. A press goes through startInNotes or startInVelocity, which return a gesture
 * and perhaps a selection to take at once; later pointers go through updateGesture with a current
 * context, which returns the next gesture or null to end it. Nothing is kept here between calls:
 * the press point, the ids and whether the drag has begun travel in the gesture. velocityEdits and
 * dragOffsets then derive from it what to write or to draw.
 */
import { type BarMap, type SnapMode, snapStep, snapTick, type TimelineView } from '@lumivane/core/music';
import { clamp, DRAG_START } from '../state/index.ts';
import { indicesOf, lowerBound, NOTE_FLAGS, type NoteColumns, placesOf, type Room, UNPITCHED } from './columns.ts';
import {
  clampMove,
  clampResize,
  type DragOffsets,
  hitNote,
  hitVelocity,
  MIN_NOTE_WIDTH,
  type PitchView,
  pitchAtY,
  tickAtX,
  velocityAtY,
  xOf,
} from './geometry.ts';

/**
 * Shift adds to the selection and holds a move to one axis, Alt copies a move and slows velocity
 * bars, Ctrl switches the grid off, and Meta swaps pointer and pencil.
 */
export interface Modifiers {
  shift: boolean;
  alt: boolean;
  ctrl: boolean;
  meta: boolean;
}

export interface Pointer {
  x: number;
  y: number;
  mods: Modifiers;
}

export type RollTool = 'pointer' | 'pencil' | 'eraser';

export type RollGesture =
  | {
      kind: 'move';
      ids: readonly string[];
      /**
       * The note that is laid on the grid; the others take the same shift. When it is gone, the
       * first id left takes its place.
       */
      grab: string;
      x0: number;
      y0: number;
      dTicks: number;
      dPitch: number;
      copy: boolean;
      /**
       * Fixed at the first drag update with Shift held, and back to 'none' as soon as one comes
       * without it.
       */
      axis: 'none' | 'x' | 'y';
      /**
       * Stays true once the pointer has gone DRAG_START pixels, so coming back to the press point
       * is still a drag.
       */
      moved: boolean;
      /** What a press without a move selects in the end. */
      onClick?: readonly string[];
    }
  | {
      kind: 'resize';
      ids: readonly string[];
      grab: string;
      edge: 'start' | 'end';
      x0: number;
      dTicks: number;
      moved: boolean;
    }
  | {
      kind: 'draw';
      trackId: string;
      clipId: string;
      startTick: number;
      dur: number;
      pitch: number;
      vel: number;
      x0: number;
      moved: boolean;
    }
  | {
      kind: 'marquee';
      add: boolean;
      base: readonly string[];
      hits: readonly string[];
      moved: boolean;
      /** Its corners lie on the notes, not on the screen, so that it grows while the view scrolls. */
      from: { tick: number; y: number };
      to: { tick: number; y: number };
    }
  | { kind: 'erase'; ids: readonly string[] }
  | { kind: 'velBar'; ids: readonly string[]; dVel: number; y0: number }
  | {
      kind: 'velLine';
      t0: number;
      t1: number;
      v0: number;
      v1: number;
      /**
       * Null lets the line reach every unlocked note in its span; an empty list, left when the
       * whole selection is locked, lets it reach none.
       */
      only: readonly string[] | null;
      x0: number;
      moved: boolean;
    };

/** What gestures are judged by. */
export interface GestureContext {
  cols: NoteColumns;
  view: TimelineView;
  rows: PitchView;
  map: BarMap;
  snap: SnapMode;
  tool: RollTool;
  selected: readonly string[];
  /**
   * One entry per note in the columns, 1 where its id is in `selected`. Both are read side by
   * side, so they must come from the same selection.
   */
  mask: Uint8Array;
  trackId: string;
  rooms: readonly Room[];
  roomOf(clip: number): Pick<Room, 'first' | 'last'>;
  totalTicks: number;
  defDur: number;
  defVel: number;
  laneH: number;
  canEdit: boolean;
  /** Notes without a pitch can be drawn. */
  speaks: boolean;
}

export interface Started {
  gesture: RollGesture | null;
  /** The selection to take at once. */
  select?: readonly string[];
  /** Why nothing can be drawn here. */
  refused?: 'noClip' | 'derived';
}

/** Meta lends the pencil to the pointer, and the pointer to the pencil. */
export function effectiveTool(tool: RollTool, { meta }: Pick<Modifiers, 'meta'>): RollTool {
  if (!meta || tool === 'eraser') return tool;
  return tool === 'pencil' ? 'pointer' : 'pencil';
}

const snapOf = (ctx: GestureContext, { ctrl }: Modifiers): SnapMode => (ctrl ? 'off' : ctx.snap);

/** The start of the grid cell that holds a tick. */
function cellStart(tick: number, map: BarMap, view: TimelineView, mode: SnapMode): number {
  if (mode === 'off') return Math.max(0, Math.floor(tick));
  // Snapping may land after the tick, outside its cell. On a grid of 240, 2110 snaps to 2160, so
  // it steps back to 1870 and snaps that to 1920, the line before the tick.
  const snapped = snapTick(tick, map, view, mode);
  return snapped <= tick ? snapped : snapTick(Math.max(0, tick - snapStep(tick, map, view, mode)), map, view, mode);
}

export function startInNotes(ctx: GestureContext, { x, y, mods }: Pointer): Started {
  const { cols, view, rows, selected, mask, canEdit } = ctx;
  const tool = effectiveTool(ctx.tool, mods);
  const hit = hitNote(cols, view, rows, x, y, mask);
  if (tool === 'eraser') {
    if (!canEdit) return { gesture: null };
    const removable = hit.kind === 'note' && !(cols.flags[hit.i] & NOTE_FLAGS.locked);
    return { gesture: { kind: 'erase', ids: removable ? [cols.id[hit.i]] : [] } };
  }
  if (hit.kind === 'note') {
    const id = cols.id[hit.i];
    const isSelected = mask[hit.i] === 1;
    // A press on a selected note takes the whole selection along. `selected` is passed on itself,
    // not as a copy, which lets thoseLeft keep one list through the drag.
    const ids = isSelected ? selected : mods.shift ? [...selected, id] : [id];
    // A press on a selected note can't yet tell a click from a drag, so the narrower selection
    // waits here: the pressed note alone, or with Shift the others without it.
    const onClick = !isSelected ? undefined : mods.shift ? selected.filter((one) => one !== id) : [id];
    // One locked note keeps the whole group from being dragged. An id that is no longer in the
    // columns reads flags[-1], which is undefined, and so counts as unlocked.
    const locked = ids.some((one) => (cols.flags[cols.index.get(one) ?? -1] ?? 0) & NOTE_FLAGS.locked);
    if (!canEdit || locked) return { gesture: null, select: onClick ?? ids };
    if (hit.part !== 'body') {
      const gesture = { kind: 'resize', ids, grab: id, edge: hit.part, x0: x, dTicks: 0, moved: false } as const;
      return { gesture, select: ids };
    }
    const at = { x0: x, y0: y, dTicks: 0, dPitch: 0, copy: mods.alt, axis: 'none', moved: false } as const;
    return { gesture: { kind: 'move', ids, grab: id, ...at, onClick }, select: ids };
  }
  if (tool === 'pencil') return startDrawing(ctx, hit.tick, hit.pitch, x, mods);
  const corner = { tick: hit.tick, y: y + rows.scrollY };
  return {
    gesture: { kind: 'marquee', add: mods.shift, base: selected, hits: [], moved: false, from: corner, to: corner },
    select: mods.shift ? selected : [],
  };
}

function startDrawing(ctx: GestureContext, tick: number, pitch: number, x: number, mods: Modifiers): Started {
  if (!ctx.canEdit) return { gesture: null };
  const { rooms, trackId, defDur, defVel, map, view, speaks } = ctx;
  const room = rooms.find(({ first, last }) => tick >= first && tick < last);
  if (!room) return { gesture: null, refused: 'noClip' };
  if (room.derived) return { gesture: null, refused: 'derived' };
  // The cell may begin before the clip does, so its start is pulled in; `last - 1` leaves at least
  // one tick for the length taken below.
  const startTick = clamp(cellStart(tick, map, view, snapOf(ctx, mods)), room.first, room.last - 1);
  const dur = Math.min(defDur, room.last - startTick);
  const gesture: RollGesture = {
    kind: 'draw',
    trackId,
    clipId: room.clipId,
    startTick,
    dur,
    pitch: speaks ? pitch : Math.max(0, pitch),
    vel: defVel,
    x0: x,
    moved: false,
  };
  return { gesture, select: [] };
}

export function startInVelocity(ctx: GestureContext, { x, y }: Pointer): Started {
  const { cols, view, mask, selected, laneH, canEdit } = ctx;
  if (!canEdit) return { gesture: null };
  const hit = hitVelocity(cols, mask, view, x, y, laneH);
  const unlocked = (ids: readonly string[]) =>
    ids.filter((id) => !(cols.flags[cols.index.get(id) ?? -1] & NOTE_FLAGS.locked));
  if (hit) {
    const id = cols.id[hit.i];
    const ids = mask[hit.i] ? selected : [id];
    return { gesture: { kind: 'velBar', ids: unlocked(ids), dVel: 0, y0: y }, select: ids };
  }
  const tick = tickAtX(view, x);
  const velocity = velocityAtY(y, laneH);
  const only = selected.length > 0 ? unlocked(selected) : null;
  const line = { t0: tick, t1: tick, v0: velocity, v1: velocity, x0: x, moved: false };
  return { gesture: { kind: 'velLine', ...line, only } };
}

/** The shift by which an edge lands on the grid; where it came from counts as a line too. */
function snappedShift(from: number, shift: number, ctx: GestureContext, mods: Modifiers): number {
  const wanted = from + shift;
  const snapped = snapTick(wanted, ctx.map, ctx.view, snapOf(ctx, mods));
  // From 1000 on a grid of 240, a shift of 50 wants 1050; the line at 960 is 90 away, farther than
  // the way gone, so the shift is 0. A shift of 150 wants 1150, lands on 1200 and becomes 200.
  return Math.abs(shift) < Math.abs(snapped - wanted) ? 0 : snapped - from;
}

function notesIn(
  { cols, view, rows }: GestureContext,
  from: { tick: number; y: number },
  to: { tick: number; y: number },
) {
  const [left, right] = from.tick < to.tick ? [from.tick, to.tick] : [to.tick, from.tick];
  const [top, bottom] = from.y < to.y ? [from.y, to.y] : [to.y, from.y];
  const content = { keyH: rows.keyH, scrollY: 0 };
  const highest = pitchAtY(content, top);
  const lowest = pitchAtY(content, bottom);
  const least = MIN_NOTE_WIDTH / view.pxPerTick;
  const ids: string[] = [];
  // Relies on `tick` ascending. A note that begins before the box can still reach into it, so the
  // scan starts earlier by the longest length, or by MIN_NOTE_WIDTH in ticks where that is more.
  for (let i = lowerBound(cols.tick, left - Math.max(cols.maxDur, least)); i < cols.n && cols.tick[i] <= right; i++) {
    const end = cols.tick[i] + Math.max(cols.dur[i], least);
    if (end > left && cols.pitch[i] <= highest && cols.pitch[i] >= lowest) ids.push(cols.id[i]);
  }
  return ids;
}

/** The same list while nobody has removed any. */
const thoseLeft = (cols: NoteColumns, ids: readonly string[]): readonly string[] =>
  placesOf(cols, ids).length === ids.length ? ids : ids.filter((id) => cols.index.has(id));

/** The gesture as the pointer has it now; null ends it, as when somebody else removed all its notes. */
export function updateGesture(gesture: RollGesture, ctx: GestureContext, pointer: Pointer): RollGesture | null {
  const { cols, view, rows, map, laneH } = ctx;
  const { x, y, mods } = pointer;
  switch (gesture.kind) {
    case 'move': {
      const ids = thoseLeft(cols, gesture.ids);
      const grab = ids.includes(gesture.grab) ? gesture.grab : ids[0];
      if (grab === undefined) return null;
      const dx = x - gesture.x0;
      const dy = y - gesture.y0;
      const moved = gesture.moved || Math.hypot(dx, dy) >= DRAG_START;
      if (!moved) return { ...gesture, ids, grab, copy: mods.alt };
      const along = Math.abs(dx) >= Math.abs(dy) ? 'x' : 'y';
      const axis = !mods.shift ? 'none' : gesture.axis === 'none' ? along : gesture.axis;
      const start = cols.tick[cols.index.get(grab) as number];
      // The pitch shift is the difference between two rows, not the distance divided by their
      // height, so a short way across a row's border already counts as a step.
      const wanted = {
        ticks: axis === 'y' ? 0 : snappedShift(start, dx / view.pxPerTick, ctx, mods),
        pitch: axis === 'x' ? 0 : pitchAtY(rows, y) - pitchAtY(rows, gesture.y0),
      };
      // Copies may land in any other clip.
      const room = mods.alt ? () => ({ first: 0, last: ctx.totalTicks }) : ctx.roomOf;
      const { ticks, pitch } = clampMove(cols, placesOf(cols, ids), wanted, room);
      return { ...gesture, ids, grab, dTicks: ticks, dPitch: pitch, copy: mods.alt, axis, moved };
    }
    case 'resize': {
      const ids = thoseLeft(cols, gesture.ids);
      const grab = ids.includes(gesture.grab) ? gesture.grab : ids[0];
      if (grab === undefined) return null;
      const dx = x - gesture.x0;
      const moved = gesture.moved || Math.abs(dx) >= DRAG_START;
      if (!moved) return { ...gesture, ids, grab };
      const i = cols.index.get(grab) as number;
      const edge = gesture.edge === 'start' ? cols.tick[i] : cols.tick[i] + cols.dur[i];
      const wanted = snappedShift(edge, dx / view.pxPerTick, ctx, mods);
      const snap = snapOf(ctx, mods);
      // With a ppq of 960 and the grid off, the least length is 30 ticks; on a grid of 480 it is
      // 240, on one of 120 it is 120.
      const least = snap === 'off' ? map.ppq / 32 : Math.min(map.ppq / 4, snapStep(cols.tick[i], map, view, snap));
      const dTicks = clampResize(cols, placesOf(cols, ids), gesture.edge, wanted, least, ctx.roomOf);
      return { ...gesture, ids, grab, dTicks, moved };
    }
    case 'draw': {
      const room = ctx.rooms.find(({ clipId }) => clipId === gesture.clipId);
      if (!room) return null;
      const moved = gesture.moved || Math.abs(x - gesture.x0) >= DRAG_START;
      if (!moved) return gesture;
      const snap = snapOf(ctx, mods);
      const step = snap === 'off' ? map.ppq / 32 : snapStep(gesture.startTick, map, view, snap);
      // Drawing to the left still gives one step. The clip's end is applied after that and wins,
      // even where less than a step is left. From 1920 on a grid of 240, a pointer at 3100 snaps
      // to 3120 and gives a length of 1200.
      const end = Math.max(gesture.startTick + step, snapTick(tickAtX(view, x), map, view, snap));
      return { ...gesture, moved, dur: Math.round(Math.min(end, room.last) - gesture.startTick) };
    }
    case 'marquee': {
      const to = { tick: tickAtX(view, x), y: y + rows.scrollY };
      const far = Math.hypot(xOf(view, gesture.from.tick) - x, gesture.from.y - to.y) >= DRAG_START;
      const moved = gesture.moved || far;
      return { ...gesture, to, moved, hits: moved ? notesIn(ctx, gesture.from, to) : [] };
    }
    case 'erase': {
      const hit = hitNote(cols, view, rows, x, y);
      if (hit.kind !== 'note' || cols.flags[hit.i] & NOTE_FLAGS.locked) return gesture;
      const id = cols.id[hit.i];
      return gesture.ids.includes(id) ? gesture : { ...gesture, ids: [...gesture.ids, id] };
    }
    case 'velBar': {
      // Measured from the press each time, so pressing Alt midway rescales the whole way, say from
      // 20 to 5, and not just what follows.
      const way = velocityAtY(y, laneH) - velocityAtY(gesture.y0, laneH);
      return { ...gesture, dVel: mods.alt ? Math.round(way / 4) : way };
    }
    case 'velLine': {
      const moved = gesture.moved || Math.abs(x - gesture.x0) >= DRAG_START;
      return { ...gesture, t1: tickAtX(view, x), v1: velocityAtY(y, laneH), moved };
    }
  }
}

const velocityOf = (value: number) => clamp(Math.round(value), 1, 127);

/** The velocities that a gesture would set, of the notes that it changes. */
export function velocityEdits(gesture: RollGesture, cols: NoteColumns): Map<string, number> {
  const values = new Map<string, number>();
  const put = (i: number, value: number) => {
    const velocity = velocityOf(value);
    // Compared after rounding and clamping, so a note at 127 that is pushed higher is not listed.
    if (velocity !== cols.vel[i]) values.set(cols.id[i], velocity);
  };
  if (gesture.kind === 'velBar') {
    for (const i of indicesOf(cols, gesture.ids)) put(i, cols.vel[i] + gesture.dVel);
  } else if (gesture.kind === 'velLine' && gesture.moved) {
    const { t0, t1, v0, v1 } = gesture;
    const only = gesture.only && new Set(gesture.only);
    const last = Math.max(t0, t1);
    for (let i = lowerBound(cols.tick, Math.min(t0, t1)); i < cols.n && cols.tick[i] <= last; i++) {
      if ((only && !only.has(cols.id[i])) || cols.flags[i] & NOTE_FLAGS.locked) continue;
      // The line may run either way. From 100 at tick 960 to 20 at tick 0, a note at 480 has a
      // share of 0.5 and gets 60. With both ends on one tick the division would be 0 / 0, so the
      // starting velocity is used.
      const share = t1 === t0 ? 0 : (cols.tick[i] - t0) / (t1 - t0);
      put(i, v0 + (v1 - v0) * share);
    }
  }
  return values;
}

/** The offsets at which a gesture's notes are drawn. */
export function dragOffsets(gesture: RollGesture | null): DragOffsets | null {
  if (gesture?.kind === 'move') return { dStart: gesture.dTicks, dEnd: gesture.dTicks, dPitch: gesture.dPitch };
  if (gesture?.kind !== 'resize') return null;
  const atStart = gesture.edge === 'start';
  // Only the dragged edge shifts; the other stays where it is.
  return { dStart: atStart ? gesture.dTicks : 0, dEnd: atStart ? 0 : gesture.dTicks, dPitch: 0 };
}

export const isUnpitched = (pitch: number): boolean => pitch <= UNPITCHED;
