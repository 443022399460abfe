/*
 * Reads what a box in the window covers of a notebook page or a canvas, and makes a card of it.
 * Both excerpt functions find the ink layer, convert the box to the layer's units and call
 * `capture`, which looks up the layer's content in `inkTargets`. The result carries an anchor, a
 * picture if there are strokes, and the words of the text boxes. `makeInkCard` stores that first
 * and only then has the picture read.
 */
import type { CardAnchor, PageRect } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { InkNotebook, InkText } from '@lumivane/core/ink';
import { addExcerptCard, keepImageAfterOcr, ocrCard } from '../../cards/index.ts';
import { type InkContent, overlap, rounded, strokeRect } from '../layer/content.ts';
import { renderInkRegion } from '../layer/draw.ts';
import { inkTargets, textRects, toUnits } from '../layer/targets.ts';
import { paperColor } from '../paper/paper.ts';

/** A boxed part of handwriting, ready to become a card. */
export interface InkCapture {
  anchor: CardAnchor;
  /** None when the box holds no stroke: text boxes are not drawn. */
  png?: Uint8Array;
  /** What the text boxes in it say. */
  text: string;
}

/**
 * Picture pixels for one unit. A page uses this fixed number, so its zoom on screen does not
 * change the picture.
 */
const PAGE_SHARPNESS = 1600;
/**
 * The least number of picture pixels for one screen pixel; a canvas picture therefore does depend
 * on the zoom.
 */
const CANVAS_SHARPNESS = 3;

/**
 * The corner needs `at`, as it depends on where the layer lies, while the size only needs the
 * scale: 200 pixels at 800 pixels a unit are 0.25.
 */
function unitsOf(layer: HTMLElement, { left, top, width, height }: DOMRect, digits: number): PageRect {
  const { unit, at } = toUnits(layer);
  return [...at(left, top), width / unit, height / unit].map((value) => rounded(value, digits)) as PageRect;
}

/** Null for a box around nothing. */
async function capture(layer: HTMLElement, rect: PageRect, sharpness: number, paper?: string, page?: string) {
  const target = inkTargets.get(layer.dataset.inkTarget ?? '');
  if (!target) return null;
  const { ink, texts = [] }: InkContent = target.content;
  const rects = textRects(target);
  // A text box without a known rectangle counts as outside. The `has` check must come first, since
  // it makes the `!` after `get` hold.
  const isInside = ({ id }: InkText) => rects.has(id) && overlap(rects.get(id)!, rect);
  const boxes = texts.filter(isInside).sort((one, other) => one.y - other.y);
  const hasInk = ink.some((stroke) => overlap(strokeRect(stroke, stroke.size), rect));
  if (!hasInk && boxes.length === 0) return null;
  return {
    anchor: { type: 'ink', ...(page && { page }), rect },
    png: hasInk ? await renderInkRegion(ink, rect, sharpness, paperColor(paper)) : undefined,
    text: boxes.map(({ text }) => text).join('\n\n'),
  } satisfies InkCapture;
}

/**
 * Boxes that do not meet get size 0, not a negative one: 100 to 200 against 250 to 600 gives left
 * 250, right 200, width 0. Two negative sides would otherwise multiply to a positive area.
 */
function clipped(box: DOMRect, to: DOMRect): DOMRect {
  const [left, top] = [Math.max(box.left, to.left), Math.max(box.top, to.top)];
  const [right, bottom] = [Math.min(box.right, to.right), Math.min(box.bottom, to.bottom)];
  return new DOMRect(left, top, Math.max(0, right - left), Math.max(0, bottom - top));
}

/** What a box of the window holds of the notebook page that it covers most. */
export async function excerptInkbookArea(
  pages: HTMLElement,
  book: InkNotebook,
  box: DOMRect,
): Promise<InkCapture | null> {
  const size = ({ width, height }: DOMRect) => width * height;
  const [most] = [...pages.querySelectorAll<HTMLElement>('.ink-paper')]
    .map((paper) => ({ paper, part: clipped(box, paper.getBoundingClientRect()) }))
    .sort((one, other) => size(other.part) - size(one.part));
  const layer = most?.paper.querySelector<HTMLElement>('.ink-layer');
  if (!most || !layer || size(most.part) === 0) return null;
  // Only the part on the chosen page is passed on, so a box drawn across two pages gives a card of
  // one.
  return capture(layer, unitsOf(layer, most.part, 4), PAGE_SHARPNESS, book.paper, most.paper.dataset.page);
}

/** What a box of the window holds of a canvas. */
export async function excerptInkArea(
  stage: HTMLElement,
  paper: string | undefined,
  box: DOMRect,
): Promise<InkCapture | null> {
  const layer = stage.querySelector<HTMLElement>('.ink-layer');
  if (!layer) return null;
  // At 500 screen pixels a unit and a pixel ratio of 2, this is 500 × 3 = 1500 picture pixels a
  // unit.
  const sharpness = toUnits(layer).unit * Math.max(CANVAS_SHARPNESS, devicePixelRatio);
  return capture(layer, unitsOf(layer, box, 5), sharpness, paper);
}

export interface InkPick {
  recognize: boolean;
  color?: string;
}

export async function makeInkCard(set: string, source: string, { anchor, png, text }: InkCapture, pick: InkPick) {
  // The default colour depends on the kind of card, but a picked colour wins in both cases.
  const { recognize, color = recognize ? 'yellow' : 'blue' } = pick;
  const added = await addExcerptCard({ set, source, color, anchor, image: png, excerpt: text || undefined });
  if (!added || !png || !recognize) return;
  // What was read comes before the words of the text boxes, and an empty one of the two leaves no
  // blank lines. The picture is dropped only here, once there is text, unless the setting keeps
  // it.
  const withText = (read: string) => ({
    excerpt: [read, text].filter(Boolean).join('\n\n'),
    ...(!keepImageAfterOcr.get() && { image: undefined }),
  });
  await ocrCard(added.card, async () => png, '', withText, tx('摘录保持不变'));
}
