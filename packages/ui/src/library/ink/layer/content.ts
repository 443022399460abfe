import { newId, type PageRect } from '@lumivane/core/formats';
import { type InkText, roundStroke, type Stroke, strokeBounds } from '@lumivane/core/ink';
import { mergeTexts } from '@lumivane/core/text';

/** What one page, band or canvas holds. */
export interface InkContent {
  ink: Stroke[];
  texts?: InkText[];
}

/** Lay the result over the page or band: `{ ...page, ...change(page) }`. */
export type InkChange = (content: InkContent) => Partial<InkContent>;

export const NO_INK: Stroke[] = [];
export const DIGITS = 5;
/** Text boxes are laid out at this size on a page of their base width, and scaled with it. */
export const TEXT_SIZE = 15;
export const PAGE_BASE = 800;

export const rounded = (value: number, digits = DIGITS): number => Number(value.toFixed(digits));

export const replaceStrokes =
  (ids: Iterable<string>, adds: Stroke[] = []): InkChange =>
  ({ ink }) => {
    const gone = new Set(ids);
    return { ink: [...ink.filter(({ id }) => !gone.has(id)), ...adds] };
  };

/**
 * Puts a text box in, or in the place of its former version; one without words goes. Whoever wrote in it began from the
 * last text of `before`: what others have typed there since stays. An undo brings back an earlier one, but not in the
 * field: there what the field shows stands.
 */
export const putText =
  (box: InkText, before = [box.text]): InkChange =>
  ({ texts = [] }) => {
    const former = texts.find(({ id }) => id === box.id);
    const isOwn = !former || before.includes(former.text);
    const text = isOwn ? box.text : mergeTexts(before.at(-1)!, box.text, former.text);
    if (!text.trim()) return { texts: texts.filter((one) => one !== former) };
    const put = { ...box, text };
    return { texts: former ? texts.map((one) => (one === former ? put : one)) : [...texts, put] };
  };

export const newText = (x: number, y: number, w: number, base: number, text = ''): InkText => ({
  id: newId(),
  x: rounded(x),
  y: rounded(y),
  w: rounded(w),
  fs: rounded(TEXT_SIZE / base),
  text,
});

function chosen({ ink, texts }: InkContent, test: (element: { id: string }) => boolean): InkContent {
  return { ink: ink.filter(test), ...(texts && { texts: texts.filter(test) }) };
}

export const only = (content: InkContent, ids: ReadonlySet<string>) => chosen(content, ({ id }) => ids.has(id));
export const without = (content: InkContent, ids: ReadonlySet<string>) => chosen(content, ({ id }) => !ids.has(id));

/** The strokes and text boxes of these ids at another place. */
export function shifted({ ink, texts }: InkContent, ids: ReadonlySet<string>, dx: number, dy: number): InkContent {
  const by = [dx, dy, 0];
  const stroke = (one: Stroke) => roundStroke({ ...one, pts: one.pts.map((value, at) => value + by[at % 3]!) }, DIGITS);
  const box = (one: InkText) => ({ ...one, x: rounded(one.x + dx), y: rounded(one.y + dy) });
  return {
    ink: ink.map((one) => (ids.has(one.id) ? stroke(one) : one)),
    ...(texts && { texts: texts.map((one) => (ids.has(one.id) ? box(one) : one)) }),
  };
}

/** With shifted copies of the strokes and text boxes of these ids. */
export function duplicated(content: InkContent, ids: ReadonlySet<string>, dx: number, dy: number): InkContent {
  const copies = shifted(only(content, ids), ids, dx, dy);
  const renamed = <T>(list: T[] = []) => list.map((one) => ({ ...one, id: newId() }));
  return {
    ink: [...content.ink, ...renamed(copies.ink)],
    ...(content.texts && { texts: [...content.texts, ...renamed(copies.texts)] }),
  };
}

export function strokeRect(stroke: Stroke, margin = 0): PageRect {
  const [left, top, right, bottom] = strokeBounds(stroke);
  return [left - margin, top - margin, right - left + 2 * margin, bottom - top + 2 * margin];
}

const extents = new WeakMap<Stroke, [top: number, bottom: number]>();

/** The heights between which a stroke lies, worked out once. */
export function extentOf(stroke: Stroke): [top: number, bottom: number] {
  if (!extents.has(stroke)) {
    const [, y, , h] = strokeRect(stroke, stroke.size / 2);
    extents.set(stroke, [y, y + h]);
  }
  return extents.get(stroke)!;
}

export const overlap = ([x, y, w, h]: PageRect, [left, top, width, height]: PageRect): boolean =>
  x <= left + width && left <= x + w && y <= top + height && top <= y + h;

/** The rectangle around all; null around none. */
export function union(rects: PageRect[], margin = 0): PageRect | null {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [x, y, w, h] of rects.filter((rect) => rect.every(Number.isFinite))) {
    [left, top] = [Math.min(left, x), Math.min(top, y)];
    [right, bottom] = [Math.max(right, x + w), Math.max(bottom, y + h)];
  }
  return left > right ? null : [left - margin, top - margin, right - left + 2 * margin, bottom - top + 2 * margin];
}
