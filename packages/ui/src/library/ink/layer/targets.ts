import type { PageRect } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Stroke } from '@lumivane/core/ink';
import { type InkChange, type InkContent, newText, putText, replaceStrokes } from './content.ts';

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
  edit(change: InkChange, label: string): void;
  /** Shows that this part is being read; null ends it. */
  busy(box: PageRect | null): void;
}

export const inkTargets = new Map<string, InkTarget>();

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
