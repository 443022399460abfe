/*
 * Reads, edits and measures the documents of a board. The editing functions never change a
 * document in place: they return a new one, or the same object when there is nothing to do, so
 * identity tells whether something changed. For layout, items, strokes and text boxes are first
 * turned into plain rectangles, from which the outer bounds and free places are worked out.
 * Rectangles start at their left top corner, and y grows downwards.
 */
import { isRecord, type JsonRecord } from '../formats/index.ts';
import { BOARD_ITEM_KINDS, type BoardDoc, type BoardItem, type BoardMeta } from './documents.ts';
import { rebaseInk } from './rebase.ts';
import { type Bounds, strokeBounds } from './strokes.ts';

export interface BoardPoint {
  x: number;
  y: number;
}

/**
 * The tests for overlap and containment count on `w` and `h` not being negative.
 */
export interface BoardRect extends BoardPoint {
  w: number;
  h: number;
}

/**
 * `resizeRect` looks for the single letters in these names, so a handle with two letters moves two
 * sides.
 */
export const RESIZE_HANDLES = ['n', 'e', 's', 'w', 'nw', 'ne', 'se', 'sw'] as const;
export type ResizeHandle = (typeof RESIZE_HANDLES)[number];

/**
 * Stored sides below this are raised to it, so that an item never has a zero or negative size.
 */
const LEAST_STORED_SIDE = 0.005;
const DEFAULT_SIDE = 0.2;
/** Room between items that are laid out, enough for a label. */
const GAP = 0.08;
/**
 * Counted from the left edge of the content, not from x = 0.
 */
const ROW_WIDTH = 1.6;

/**
 * `Number.isFinite` converts nothing, so a number stored as text, such as `'3'`, gives the
 * fallback too.
 */
const finite = (value: unknown, otherwise: number): number => (Number.isFinite(value) ? (value as number) : otherwise);
const side = (value: unknown): number => Math.max(LEAST_STORED_SIDE, finite(value, DEFAULT_SIDE));

/** The sound entries of a stored list of items; undefined for what is no list. */
export function normalizeBoardItems(stored: unknown): BoardItem[] | undefined {
  if (!Array.isArray(stored)) return undefined;
  const items = new Map<string, BoardItem>();
  for (const entry of stored.filter(isRecord)) {
    const { id, x, y, w, h, z, updatedAt, data } = entry as JsonRecord;
    const kind = BOARD_ITEM_KINDS.find((known) => known === entry.kind);
    // The first entry with an id wins, which keeps ids unique in the result.
    if (typeof id !== 'string' || items.has(id) || !kind) continue;
    const place = { x: finite(x, 0), y: finite(y, 0), w: side(w), h: side(h), z: finite(z, 0) };
    // The item is built anew from known members, so others in the stored entry are not carried
    // along.
    items.set(id, { id, kind, ...place, updatedAt: finite(updatedAt, 0), data: isRecord(data) ? data : {} });
  }
  return [...items.values()];
}

export const newBoardDoc = (board: BoardMeta): BoardDoc => ({ ink: [], items: [], board });

/** Gives the function that makes the edits from `base` to `local` in a newer version. */
export const rebaseBoardEdits =
  (base: BoardDoc, local: BoardDoc) =>
  (newer: BoardDoc): BoardDoc => {
    const rebased = rebaseInk(base, local, newer);
    // When `rebaseInk` hands back `newer` itself there was nothing to carry over, and that object
    // must be kept. Otherwise both records of deleted ids are joined, and the local time wins for
    // an id in both.
    return rebased !== newer && local.deleted
      ? { ...rebased, deleted: { ...newer.deleted, ...local.deleted } }
      : rebased;
  };

/**
 * Keeps four decimals: 1.23456 becomes 1.2346. The `|| 0` turns -0, which -0.00001 would round to,
 * and NaN into a plain 0.
 */
export const roundCoordinate = (value: number): number => Math.round(value * 1e4) / 1e4 || 0;

export const roundRect = ({ x, y, w, h }: BoardRect): BoardRect => ({
  x: roundCoordinate(x),
  y: roundCoordinate(y),
  w: roundCoordinate(w),
  h: roundCoordinate(h),
});

/**
 * Starts from the first item and not from 0, so that items at -3 and -1 give -1; an empty list
 * gives 0.
 */
export const topZ = (items: readonly BoardItem[] = []): number =>
  items.reduce((top, { z }) => Math.max(top, z), items[0]?.z ?? 0);

export const bottomZ = (items: readonly BoardItem[] = []): number =>
  items.reduce((bottom, { z }) => Math.min(bottom, z), items[0]?.z ?? 0);

export const addItems = (doc: BoardDoc, added: readonly BoardItem[]): BoardDoc =>
  added.length > 0 ? { ...doc, items: [...(doc.items ?? []), ...added] } : doc;

export function updateItems(
  doc: BoardDoc,
  ids: readonly string[],
  change: (item: BoardItem) => Partial<BoardItem>,
  now = Date.now(),
): BoardDoc {
  const chosen = new Set(ids);
  if (!doc.items?.some(({ id }) => chosen.has(id))) return doc;
  // `updatedAt` comes last, so `change` cannot override it, and the items of one call share the
  // same time.
  const changed = (item: BoardItem) => ({ ...item, ...change(item), updatedAt: now });
  return { ...doc, items: doc.items.map((item) => (chosen.has(item.id) ? changed(item) : item)) };
}

export function removeItems(doc: BoardDoc, ids: readonly string[]): BoardDoc {
  const gone = new Set(ids);
  const items = doc.items?.filter(({ id }) => !gone.has(id));
  // Equal lengths mean that no id was found. This also holds for a document without items, where
  // both are undefined.
  return items?.length === doc.items?.length ? doc : { ...doc, items };
}

/**
 * The points may be any two opposite corners, in either order.
 */
export const rectBetween = (a: BoardPoint, b: BoardPoint): BoardRect => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  w: Math.abs(a.x - b.x),
  h: Math.abs(a.y - b.y),
});

/**
 * Strict comparisons: rectangles that merely share an edge do not overlap.
 */
export const rectsOverlap = (a: BoardRect, b: BoardRect): boolean =>
  a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h;

/**
 * Shared edges count as inside, so a rectangle contains itself.
 */
export const rectContains = (outer: BoardRect, inner: BoardRect): boolean =>
  outer.x <= inner.x &&
  outer.y <= inner.y &&
  outer.x + outer.w >= inner.x + inner.w &&
  outer.y + outer.h >= inner.y + inner.h;

/** What a rectangle touches. A frame must lie wholly inside, so that things within one can be picked. */
export const itemsInRect = (items: readonly BoardItem[], rect: BoardRect): BoardItem[] =>
  items.filter((item) => (item.kind === 'frame' ? rectContains : rectsOverlap)(rect, item));

/** The rectangles of all items, strokes and text boxes. A text box counts as one line for each that was typed. */
function occupied({ items = [], ink, texts = [] }: BoardDoc): BoardRect[] {
  const strokes = ink.map((stroke) => {
    const [left, top, right, bottom] = strokeBounds(stroke);
    // The bounds are widened by half the stroke's size on each side.
    const pad = stroke.size / 2;
    return { x: left - pad, y: top - pad, w: right - left + 2 * pad, h: bottom - top + 2 * pad };
  });
  const boxes = texts.map(({ x, y, w, fs, text }) => ({ x, y, w, h: fs * 1.5 * String(text).split('\n').length }));
  // The sum is finite only if its four parts are; a single NaN would otherwise spread through the
  // bounds of the whole board.
  return [...items, ...strokes, ...boxes].filter(({ x, y, w, h }) => Number.isFinite(x + y + w + h));
}

/**
 * For an empty list this gives inverted infinite bounds, so both callers deal with that case
 * first.
 */
const boundsOf = (rects: BoardRect[]): Bounds =>
  rects.reduce<Bounds>(
    ([left, top, right, bottom], { x, y, w, h }) => [
      Math.min(left, x),
      Math.min(top, y),
      Math.max(right, x + w),
      Math.max(bottom, y + h),
    ],
    [Infinity, Infinity, -Infinity, -Infinity],
  );

/** Around all that is on the board; null when it is empty. */
export function contentBox(doc: BoardDoc): Bounds | null {
  const rects = occupied(doc);
  return rects.length > 0 ? boundsOf(rects) : null;
}

/** Where something of this size covers nothing: beside an item while its row has room, else below everything. */
export function freeBoardPlace(doc: BoardDoc, { w, h }: Pick<BoardRect, 'w' | 'h'>): BoardPoint {
  const taken = occupied(doc);
  if (taken.length === 0) return { x: 0, y: 0 };
  const [left, , , bottom] = boundsOf(taken);
  const isFree = ({ x, y }: BoardPoint) => {
    // Half a gap is added on each side. Beside an item that ends at 0.2 the place starts at 0.28
    // and its padding at 0.24, so the item itself does not block it.
    const padded = { x: x - GAP / 2, y: y - GAP / 2, w: w + GAP, h: h + GAP };
    return x + w <= left + ROW_WIDTH && !taken.some((rect) => rectsOverlap(rect, padded));
  };
  // Items alone offer places beside them; strokes and text boxes can only block one.
  const beside = (doc.items ?? []).map((item) => ({ x: item.x + item.w + GAP, y: item.y }));
  // Sorted from top to bottom and then from left to right, so the highest free place is taken.
  return beside.sort((a, b) => a.y - b.y || a.x - b.x).find(isFree) ?? { x: left, y: bottom + GAP };
}

/** The rectangle after a handle was pulled; what lies opposite the handle stays where it is. */
export function resizeRect(
  rect: BoardRect,
  handle: ResizeHandle,
  by: BoardPoint,
  keepRatio: boolean,
  leastSide: number,
): BoardRect {
  // The sign tells which way growth goes: pulling `w` by -0.4 makes the rectangle 0.4 wider.
  const across = handle.includes('e') ? 1 : handle.includes('w') ? -1 : 0;
  const down = handle.includes('s') ? 1 : handle.includes('n') ? -1 : 0;
  let w = across ? Math.max(leastSide, rect.w + across * by.x) : rect.w;
  let h = down ? Math.max(leastSide, rect.h + down * by.y) : rect.h;
  if (keepRatio) {
    // A side that is not pulled counts as 0, so it cannot hold back shrinking. With a corner, the
    // side with the larger ratio decides.
    const pulled = Math.max(across ? w / rect.w : 0, down ? h / rect.h : 0);
    // The shorter side reaches the least size first, so it sets the lower limit. The sides of
    // `rect` must be above zero here.
    const scale = Math.max(pulled, leastSide / Math.min(rect.w, rect.h));
    [w, h] = [rect.w * scale, rect.h * scale];
  }
  // Direction 1 moves the origin by nothing, -1 by the whole growth and 0 by half, which keeps
  // that axis centred. Pulling `nw` from width 0.4 to 0.8 moves x from 1 to 0.6.
  const shift = (direction: number, growth: number) => (growth * (1 - direction)) / 2;
  return roundRect({ x: rect.x - shift(across, w - rect.w), y: rect.y - shift(down, h - rect.h), w, h });
}
