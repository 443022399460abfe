import type { PageRect } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Stroke } from '@lumivane/core/ink';
import { type InkChange, type InkContent, newText, putText, replaceStrokes } from './content.ts';

/** The stretch that a layer shows of a page which is cut apart; in units. */
export interface InkSlice {
  /** The same for all slices of one page. */
  sheet: string;
  top: number;
  bottom: number;
}

/** A page, band or canvas on the screen, as mouse, pen and the native pencil surface write on it. */
export interface InkTarget {
  readonly id: string;
  /** Its top left corner is the document's origin, and it is one unit wide. */
  readonly element: HTMLElement;
  /** Strokes on paper of another size keep their width, so their share of the page changes. */
  sizeFactor: number;
  content: InkContent;
  /** The width in pixels at which its text boxes are laid out; none where it takes no text. */
  textBase?: number;
  /** A page has edges, a canvas has none. */
  bounded: boolean;
  slice?: InkSlice;
  edit(change: InkChange, label: string): void;
  /** Shows this in place of what the document holds; null ends it. */
  preview(content: InkContent | null): void;
  select(ids: ReadonlySet<string> | null): void;
  /** Shows that this part is being read; null ends it. */
  busy(box: PageRect | null): void;
}

export type Offset = [dx: number, dy: number];

export const inkTargets = new Map<string, InkTarget>();

/** The target and the other slices of its page: what is done in one shows in all. */
export const slicesOf = (target: InkTarget): InkTarget[] =>
  target.slice ? [...inkTargets.values()].filter(({ slice }) => slice?.sheet === target.slice?.sheet) : [target];

export function preview(target: InkTarget, content: InkContent | null): void {
  for (const slice of slicesOf(target)) slice.preview(content);
}

export function select(target: InkTarget, ids: ReadonlySet<string> | null): void {
  for (const slice of slicesOf(target)) slice.select(ids);
}

/** Whether a target shows anything of the stretch between two heights. */
export const shows = ({ slice }: Pick<InkTarget, 'slice'>, top: number, bottom = top): boolean =>
  !slice || (top <= slice.bottom && bottom >= slice.top);

/** Tells where a point of the window lies on the target's page, in units; nowhere on what stands between its slices. */
export function locator(target: InkTarget): (x: number, y: number) => [number, number] | undefined {
  const slices = slicesOf(target).map((one) => ({ one, at: toUnits(one.element).at }));
  return (x, y) => slices.find(({ one, at }) => shows(one, at(x, y)[1]))?.at(x, y);
}

/** The offset, cut short where it would move a rectangle over the edge of a page or band and out of reach. */
export function keptOn({ bounded, element }: InkTarget, [x, y, w, h]: PageRect, [dx, dy]: Offset): Offset {
  if (!bounded) return [dx, dy];
  const within = (by: number, from: number, room: number) =>
    Math.max(Math.min(0, -from), Math.min(Math.max(0, room), by));
  return [within(dx, x, 1 - x - w), within(dy, y, element.offsetHeight / element.offsetWidth - y - h)];
}

export const addStroke = (target: InkTarget, stroke: Stroke): void =>
  target.edit(({ ink }) => ({ ink: [...ink, stroke] }), tx('手写'));

export const eraseStrokes = (target: InkTarget, ids: Iterable<string>, remains: Stroke[] = []): void =>
  target.edit(replaceStrokes(ids, remains), tx('擦除手写'));

const LEAST_TEXT_WIDTH = 0.3;

/** Puts a text box in the place of strokes. */
export function strokesToText(target: InkTarget, ids: string[], [x, y, w]: PageRect, text: string): void {
  const width = Math.min(target.bounded ? 1 : Infinity, Math.max(LEAST_TEXT_WIDTH, w));
  const left = target.bounded ? Math.max(0, Math.min(x, 1 - width)) : x;
  const box = newText(left, y, width, target.textBase!, text);
  target.edit((content) => ({ ...replaceStrokes(ids)(content), ...putText(box)(content) }), tx('手写转文字'));
}

/** Where a point of the window lies in a target's units, and the pixels of one unit. */
export function toUnits(element: HTMLElement): { unit: number; at: (x: number, y: number) => [number, number] } {
  const { left, top, width } = element.getBoundingClientRect();
  const unit = width || 1;
  return { unit, at: (x, y) => [(x - left) / unit, (y - top) / unit] };
}

/** The text boxes that a target shows, by id, with the room that each takes in units. */
export function textRects({ element }: InkTarget): Map<string, PageRect> {
  const { unit, at } = toUnits(element);
  const boxes = [...element.querySelectorAll<HTMLElement>('.ink-text')].map((box): [string, PageRect] => {
    const { left, top, width, height } = box.getBoundingClientRect();
    return [box.dataset.inkText ?? '', [...at(left, top), width / unit, height / unit]];
  });
  return new Map(boxes);
}
