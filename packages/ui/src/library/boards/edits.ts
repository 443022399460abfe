import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  addItems,
  type BoardDoc,
  type BoardItem,
  type BoardPoint,
  type BoardRect,
  bottomZ,
  rectBetween,
  rectContains,
  removeItems,
  roundCoordinate,
  type Stroke,
  topZ,
  updateItems,
} from '@lumivane/core/ink';
import { mergeTexts } from '@lumivane/core/text';
import { shifted, strokeRect } from '../ink/index.ts';
import { field, newItem, stacked, wordsField } from './items.ts';

const SHAPES = ['rect', 'ellipse', 'diamond', 'line', 'arrow'] as const;
export type Shape = (typeof SHAPES)[number];
export type Tool = 'select' | 'hand' | 'sticky' | 'text' | 'pen' | 'frame' | Shape;

export const LEAST_SIDE = 0.012;
/** Of a shape. A line that is level or upright has no more to that side. */
export const LEAST_SHAPE_SIDE = LEAST_SIDE / 2;
const COPY_OFFSET = 0.03;

/** What a drag, or a click, with the frame tool or a shape tool makes. */
export function draggedItem(
  { items = [] }: BoardDoc,
  tool: 'frame' | Shape,
  from: BoardPoint,
  to: BoardPoint,
): BoardItem {
  const dragged = rectBetween(from, to);
  const isClick = Math.max(dragged.w, dragged.h) < 2 * LEAST_SIDE;
  const atLeast = (side: number) => ({ ...dragged, w: Math.max(side, dragged.w), h: Math.max(side, dragged.h) });
  if (tool === 'frame') {
    const title = `${tx('框')} ${items.filter(({ kind }) => kind === 'frame').length + 1}`;
    return newItem('frame', isClick ? { ...from, w: 0.6, h: 0.4 } : atLeast(LEAST_SIDE), bottomZ(items) - 1, { title });
  }
  const isLine = tool === 'line' || tool === 'arrow';
  const widened = atLeast(LEAST_SHAPE_SIDE);
  // A line runs through the middle of the side that it would not have.
  const rect = isLine
    ? { ...widened, x: dragged.x - (widened.w - dragged.w) / 2, y: dragged.y - (widened.h - dragged.h) / 2 }
    : widened;
  const [dx, dy] = isClick ? [0, 0] : [to.x - from.x, to.y - from.y];
  return newItem('shape', isClick ? { x: from.x - 0.1, y: from.y - 0.1, w: 0.2, h: 0.2 } : rect, topZ(items) + 1, {
    shape: tool,
    ...(isLine && dx * dy < 0 && { flip: true }),
    // Without it no arrow could point left.
    ...(tool === 'arrow' && (dx || dy) < 0 && { reverse: true }),
  });
}

/** An empty sticky note around a point, or an empty text that begins there. */
export const blankItem = ({ items }: BoardDoc, kind: 'sticky' | 'text', { x, y }: BoardPoint): BoardItem =>
  kind === 'sticky'
    ? newItem(kind, { x: x - 0.1, y: y - 0.08, w: 0.2, h: 0.16 }, topZ(items) + 1, { text: '', color: 'yellow' })
    : newItem(kind, { x: x - 0.012, y: y - 0.024, w: 0.28, h: 0.048 }, topZ(items) + 1, { text: '' });

/**
 * Puts what was typed into an item, which was `edited` when the typing began. What others wrote there meanwhile
 * stays, and an item that they deleted comes back. A text without words goes.
 */
export function withWords(doc: BoardDoc, edited: BoardItem, typed: string, neededHeight = 0): BoardDoc {
  const name = wordsField(edited)!;
  const current = doc.items?.find(({ id }) => id === edited.id);
  const before = field(edited, name);
  const words = current ? mergeTexts(before, typed, field(current, name)) : typed;
  if (edited.kind === 'text' && !words.trim()) return removeItems(doc, [edited.id]);
  if (typed === before && (current || before)) return doc;
  return updateItems(current ? doc : addItems(doc, [edited]), [edited.id], ({ data, h, kind }) => ({
    data: { ...data, [name]: words },
    h: kind === 'frame' ? h : Math.max(h, roundCoordinate(neededHeight)),
  }));
}

/** The items, and whatever lies inside the frames among them. Of handwriting, the middle of a stroke decides. */
export function withFramed({ items = [], ink, texts = [] }: BoardDoc, ids: readonly string[]): string[] {
  const chosen = new Set(ids);
  const frames = items.filter(({ id, kind }) => kind === 'frame' && chosen.has(id));
  const isFramed = (rect: BoardRect) => frames.some((frame) => rectContains(frame, rect));
  const middleOf = (stroke: Stroke): BoardRect => {
    const [x, y, w, h] = strokeRect(stroke);
    return { x: x + w / 2, y: y + h / 2, w: 0, h: 0 };
  };
  return [
    ...items.filter((item) => chosen.has(item.id) || isFramed(item)),
    ...(frames.length > 0 ? ink.filter((stroke) => isFramed(middleOf(stroke))) : []),
    ...texts.filter(({ x, y, w, fs }) => isFramed({ x: x + w / 2, y: y + fs / 2, w: 0, h: 0 })),
  ].map(({ id }) => id);
}

/** The document with these items, strokes and texts at another place. */
export function moved(doc: BoardDoc, ids: readonly string[], by: BoardPoint): BoardDoc {
  const place = ({ x, y }: BoardPoint) => ({ x: roundCoordinate(x + by.x), y: roundCoordinate(y + by.y) });
  const withItems = updateItems(doc, ids, place);
  const chosen = new Set(ids);
  const isWritten = [...doc.ink, ...(doc.texts ?? [])].some(({ id }) => chosen.has(id));
  return isWritten ? { ...withItems, ...shifted(doc, chosen, by.x, by.y) } : withItems;
}

const chosenOf = ({ items }: BoardDoc, ids: readonly string[]) => stacked(items).filter(({ id }) => ids.includes(id));

/** Among themselves the items keep their order. */
export function restacked(doc: BoardDoc, ids: readonly string[], to: 'top' | 'bottom'): BoardDoc {
  const chosen = chosenOf(doc, ids);
  const first = to === 'top' ? topZ(doc.items) + 1 : bottomZ(doc.items) - chosen.length;
  return updateItems(doc, ids, (item) => ({ z: first + chosen.indexOf(item) }));
}

export function copiesOf(doc: BoardDoc, ids: readonly string[]): BoardItem[] {
  const [top, bottom] = [topZ(doc.items), bottomZ(doc.items)];
  return chosenOf(doc, ids).map(({ data: { out: _, ...data }, ...item }, index) => ({
    ...item,
    id: newId(),
    x: roundCoordinate(item.x + COPY_OFFSET),
    y: roundCoordinate(item.y + COPY_OFFSET),
    z: item.kind === 'frame' ? bottom - 1 : top + 1 + index,
    updatedAt: Date.now(),
    data,
  }));
}

export const withData = (doc: BoardDoc, ids: readonly string[], fields: BoardItem['data']): BoardDoc =>
  updateItems(doc, ids, ({ data }) => ({ data: { ...data, ...fields } }));
