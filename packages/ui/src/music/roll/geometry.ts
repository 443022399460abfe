import type { TimelineView } from '@lumivane/core/music';
import { clamp } from '../state/index.ts';
import { lowerBound, NOTE_FLAGS, type NoteColumns, type Room, UNPITCHED } from './columns.ts';

/** The rows on screen: one for each pitch, the highest on top. */
export interface PitchView {
  keyH: number;
  scrollY: number;
  height: number;
}

/** Very short notes stay visible, and can be hit. */
export const MIN_NOTE_WIDTH = 5;
const VELOCITY_REACH = 6;
const STEM_REACH = 6;
/** Room above the highest and below the lowest stem. */
const LANE_PADDING = 6;

export const xOf = ({ originTick, pxPerTick }: TimelineView, tick: number): number => (tick - originTick) * pxPerTick;
export const tickAtX = ({ originTick, pxPerTick }: TimelineView, x: number): number => originTick + x / pxPerTick;
export const rowTop = ({ keyH, scrollY }: Pick<PitchView, 'keyH' | 'scrollY'>, pitch: number): number =>
  (127 - pitch) * keyH - scrollY;
export const pitchAtY = ({ keyH, scrollY }: Pick<PitchView, 'keyH' | 'scrollY'>, y: number): number =>
  clamp(127 - Math.floor((y + scrollY) / keyH), UNPITCHED, 127);
export const noteWidth = ({ pxPerTick }: TimelineView, ticks: number): number =>
  Math.max(MIN_NOTE_WIDTH, ticks * pxPerTick);

/** How far from its ends a note is resized; a narrow one can only be moved. */
const edgeHandle = (width: number): number => (width < 14 ? 0 : Math.min(8, width / 4));

export type NoteHit =
  { kind: 'empty'; tick: number; pitch: number } | { kind: 'note'; i: number; part: 'start' | 'end' | 'body' };

/** The note under the pointer; of several, a selected one, else the one that starts last. */
export function hitNote(
  cols: NoteColumns,
  view: TimelineView,
  rows: PitchView,
  x: number,
  y: number,
  mask?: Uint8Array | null,
): NoteHit {
  const pitch = pitchAtY(rows, y);
  const tick = tickAtX(view, x);
  const from = tick - MIN_NOTE_WIDTH / view.pxPerTick - cols.maxDur;
  const first = lowerBound(cols.tick, from);
  let found = -1;
  for (let i = lowerBound(cols.tick, tick + 1) - 1; i >= first; i--) {
    if (cols.pitch[i] !== pitch) continue;
    const left = xOf(view, cols.tick[i]);
    if (x < left || x >= left + noteWidth(view, cols.dur[i])) continue;
    if (found < 0) found = i;
    if (!mask || mask[i]) {
      found = i;
      break;
    }
  }
  if (found < 0) return { kind: 'empty', tick, pitch };
  const left = xOf(view, cols.tick[found]);
  const width = noteWidth(view, cols.dur[found]);
  const handle = edgeHandle(width);
  const part = x - left < handle ? 'start' : left + width - x <= handle ? 'end' : 'body';
  return { kind: 'note', i: found, part };
}

export const velocityY = (velocity: number, laneH: number): number =>
  LANE_PADDING + (1 - velocity / 127) * Math.max(0, laneH - 2 * LANE_PADDING);

export const velocityAtY = (y: number, laneH: number): number =>
  clamp(Math.round((1 - (y - LANE_PADDING) / Math.max(1, laneH - 2 * LANE_PADDING)) * 127), 1, 127);

/** The stem under the pointer in the velocity lane: the nearest, then a selected one, then the higher note. */
export function hitVelocity(
  cols: NoteColumns,
  mask: Uint8Array,
  view: TimelineView,
  x: number,
  y: number,
  laneH: number,
): { kind: 'vel'; i: number } | null {
  const to = tickAtX(view, x + VELOCITY_REACH);
  let best = -1;
  let nearest = Number.POSITIVE_INFINITY;
  for (let i = lowerBound(cols.tick, tickAtX(view, x - VELOCITY_REACH)); i < cols.n && cols.tick[i] <= to; i++) {
    const distance = Math.abs(xOf(view, cols.tick[i]) - x);
    if (distance > VELOCITY_REACH) continue;
    const isTie = Math.abs(distance - nearest) < 1e-6;
    const wins = mask[i] - mask[best] || cols.pitch[i] - cols.pitch[best];
    if (isTie ? wins <= 0 : distance > nearest) continue;
    best = i;
    nearest = distance;
  }
  if (best < 0 || y < velocityY(cols.vel[best], laneH) - STEM_REACH) return null;
  return { kind: 'vel', i: best };
}

/** How far the ends of these notes may really go. */
export function clampResize(
  cols: NoteColumns,
  indices: readonly number[],
  edge: 'start' | 'end',
  wanted: number,
  minimum: number,
  roomOf: (clip: number) => Pick<Room, 'first' | 'last'>,
): number {
  let low = Number.NEGATIVE_INFINITY;
  let high = Number.POSITIVE_INFINITY;
  for (const i of indices) {
    const start = cols.tick[i];
    const length = cols.dur[i];
    const spare = Math.min(minimum, length) - length;
    const { first, last } = roomOf(cols.clip[i]);
    low = Math.max(low, edge === 'end' ? spare : first - start);
    high = Math.min(high, edge === 'end' ? last - (start + length) : 0 - spare);
  }
  return indices.length === 0 || low > high ? 0 : clamp(wanted, low, high);
}

/** How far these notes may really be moved. */
export function clampMove(
  cols: NoteColumns,
  indices: readonly number[],
  wanted: { ticks: number; pitch: number },
  roomOf: (clip: number) => Pick<Room, 'first' | 'last'>,
): { ticks: number; pitch: number } {
  let [left, right, down, up] = [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY, -127, 127];
  for (const i of indices) {
    const { first, last } = roomOf(cols.clip[i]);
    const end = cols.tick[i] + cols.dur[i];
    left = Math.max(left, first - cols.tick[i]);
    // A note that reaches past its clip, as after a split, may stay but go no further.
    right = Math.min(right, Math.max(0, last - end));
    if (cols.pitch[i] === UNPITCHED) continue;
    down = Math.max(down, -cols.pitch[i]);
    up = Math.min(up, 127 - cols.pitch[i]);
  }
  if (indices.length === 0) return { ticks: 0, pitch: 0 };
  return { ticks: left > right ? 0 : clamp(wanted.ticks, left, right), pitch: clamp(wanted.pitch, down, up) };
}

export interface DragOffsets {
  dStart: number;
  dEnd: number;
  dPitch: number;
}

/** Writes the rectangles of dragged notes (x, y, width, height) and gives their number. */
export function layoutDragRects(
  cols: NoteColumns,
  indices: readonly number[],
  count: number,
  { dStart: start, dEnd: end, dPitch: pitch }: DragOffsets,
  view: TimelineView,
  rows: PitchView,
  out: Float32Array,
): number {
  const from = view.originTick - start;
  const to = from + view.width / view.pxPerTick;
  const reach = Math.max(cols.maxDur + Math.abs(end - start), MIN_NOTE_WIDTH / view.pxPerTick);
  const firstTick = from - reach;
  let low = 0;
  let high = count;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (cols.tick[indices[middle]] < firstTick) low = middle + 1;
    else high = middle;
  }
  let written = 0;
  for (let at = low; at < count && (written + 1) * 4 <= out.length; at++) {
    const i = indices[at];
    if (cols.tick[i] >= to) break;
    const y = rowTop(rows, cols.pitch[i] === UNPITCHED ? UNPITCHED : cols.pitch[i] + pitch);
    if (y + rows.keyH <= 0 || y >= rows.height) continue;
    const x = xOf(view, cols.tick[i] + start);
    const width = noteWidth(view, cols.dur[i] + end - start);
    if (x + width < 0) continue;
    out.set([x, y, width, rows.keyH], written * 4);
    written++;
  }
  return written;
}

const NOTE_GROUPS = ['selected', 'locked', 'spoken', 'normal'] as const;

/** Rectangles by the way they are drawn. The arrays grow and are used again. */
export interface NoteRects {
  rects: Float32Array[];
  counts: number[];
}

export const newNoteRects = (): NoteRects => ({
  rects: NOTE_GROUPS.map(() => new Float32Array(1024)),
  counts: NOTE_GROUPS.map(() => 0),
});

/** Lays out the notes on screen, without those that are drawn where they are dragged to. */
export function layoutNoteRects(
  cols: NoteColumns,
  view: TimelineView,
  rows: PitchView,
  selected: Uint8Array,
  lifted: Uint8Array | null,
  out: NoteRects,
): void {
  const { rects, counts } = out;
  counts.fill(0);
  const to = view.originTick + view.width / view.pxPerTick;
  const reach = Math.max(cols.maxDur, MIN_NOTE_WIDTH / view.pxPerTick);
  for (let i = lowerBound(cols.tick, view.originTick - reach); i < cols.n && cols.tick[i] < to; i++) {
    if (lifted?.[i]) continue;
    const y = rowTop(rows, cols.pitch[i]);
    if (y + rows.keyH <= 0 || y >= rows.height) continue;
    const x = xOf(view, cols.tick[i]);
    const width = noteWidth(view, cols.dur[i]);
    if (x + width < 0) continue;
    const flags = cols.flags[i];
    const group = selected[i] ? 0 : flags & NOTE_FLAGS.locked ? 1 : flags & NOTE_FLAGS.spoken ? 2 : 3;
    let target = rects[group];
    const at = counts[group]++ * 4;
    if (at + 4 > target.length) {
      const larger = new Float32Array((at + 4) * 2);
      larger.set(target);
      rects[group] = larger;
      target = larger;
    }
    target[at] = x;
    target[at + 1] = y;
    target[at + 2] = width;
    target[at + 3] = rows.keyH;
  }
}
