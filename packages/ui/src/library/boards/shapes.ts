/*
 * Turns a shape item into SVG path strings that start at its top left corner. Lines and arrows
 * become an open path across the box, with a separate head for arrows. Everything else becomes a
 * closed outline: a diamond, an ellipse or, for any other value, a rounded rectangle.
 */
import type { BoardItem } from '@lumivane/core/ink';
import { INK_UNITS } from '../reading/index.ts';
import { LEAST_SHAPE_SIDE, LEAST_SIDE } from './edits.ts';
import { inPixels } from './items.ts';

export const SHAPE_STROKE = 3;
export const SHAPE_FILL = 0.18;
/**
 * The stroke straddles its path, so half its width keeps it inside the box: at a width of 100 the
 * path runs from 1.5 to 98.5 and the stroke from 0 to 100.
 */
const INSET = SHAPE_STROKE / 2;
const CORNER = 4;
const HEAD = { length: 16, angle: 0.45 };

/** SVG paths in the item's own pixels; the screen and the exported picture both draw them. */
export interface ShapePaths {
  outline: string;
  closed: boolean;
  /** An arrow's head, to be filled. */
  head?: string;
}

/**
 * Whether a line has this side only because every item needs one. Lines that were resized by a corner used to get the
 * greater of the two.
 */
function isFlat(side: number, other: number): boolean {
  const [least, resized] = [LEAST_SHAPE_SIDE * INK_UNITS, LEAST_SIDE * INK_UNITS];
  // The first test is strict, so at most one side of a line is flat and a tiny square one stays
  // diagonal.
  return side < other && (side <= least || (Math.round(side) === resized && other > 10 * side));
}

function line(w: number, h: number, { shape, flip, reverse }: BoardItem['data']): ShapePaths {
  const left = { x: 0, y: flip ? h : 0 };
  const right = { x: w, y: flip ? 0 : h };
  // A flat line runs through the middle of its box, not from corner to corner.
  if (isFlat(h, w)) left.y = right.y = h / 2;
  if (isFlat(w, h)) left.x = right.x = w / 2;
  const [from, to] = reverse ? [right, left] : [left, right];
  const outline = `M${from.x} ${from.y}L${to.x} ${to.y}`;
  if (shape !== 'arrow') return { outline, closed: false };
  const direction = Math.atan2(to.y - from.y, to.x - from.x);
  // Steps back from the tip at an angle in radians. An arrow pointing right to (100, 50) has wings
  // near (85.6, 57) and (85.6, 43).
  const wing = (angle: number) => `${to.x - HEAD.length * Math.cos(angle)} ${to.y - HEAD.length * Math.sin(angle)}`;
  const head = `M${to.x} ${to.y}L${wing(direction - HEAD.angle)}L${wing(direction + HEAD.angle)}Z`;
  return { outline, closed: false, head };
}

function closedOutline(shape: unknown, w: number, h: number): string {
  const [right, bottom] = [w - INSET, h - INSET];
  if (shape === 'diamond') return `M${w / 2} ${INSET}L${right} ${h / 2}L${w / 2} ${bottom}L${INSET} ${h / 2}Z`;
  const [halfW, halfH] = [w / 2 - INSET, h / 2 - INSET];
  // With an ellipse's radii the straight runs between the arcs shrink to nothing: at a width of
  // 100, both ends of the top edge fall on x = 50. The minimum keeps a small box's corners from
  // overlapping.
  const [rx, ry] = shape === 'ellipse' ? [halfW, halfH] : [Math.min(CORNER, halfW), Math.min(CORNER, halfH)];
  const arc = (x: number, y: number) => `A${rx} ${ry} 0 0 1 ${x} ${y}`;
  return [
    `M${INSET + rx} ${INSET}H${right - rx}${arc(right, INSET + ry)}`,
    `V${bottom - ry}${arc(right - rx, bottom)}`,
    `H${INSET + rx}${arc(INSET, bottom - ry)}`,
    `V${INSET + ry}${arc(INSET + rx, INSET)}Z`,
  ].join('');
}

export function shapePaths(item: BoardItem): ShapePaths {
  const { w, h } = inPixels(item);
  const { shape } = item.data;
  return shape === 'line' || shape === 'arrow'
    ? line(w, h, item.data)
    : { outline: closedOutline(shape, w, h), closed: true };
}
