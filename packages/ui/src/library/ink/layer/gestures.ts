import { newId } from '@lumivane/core/formats';
import {
  cutStroke,
  insidePolygon,
  roundStroke,
  type Stroke,
  strokeBounds,
  strokeHit,
  strokeOutline,
  thinPoints,
} from '@lumivane/core/ink';
import { inkCss } from '../tools/palette.ts';
import { type InkState, sizeOf } from '../tools/store.ts';
import { DIGITS, extentOf } from './content.ts';
import { addStroke, eraseStrokes, type InkTarget, preview, select, shows, slicesOf, textRects } from './targets.ts';

export type InkPoint = [x: number, y: number, pressure: number];

/** What one press does, from the first point until it is lifted. */
export interface Gesture {
  move(points: InkPoint[]): void;
  /** Not called when the press is given up. */
  finish(): void;
}

export interface Sheet {
  target: InkTarget;
  /** Shows the press while it lasts. */
  trace: SVGPathElement;
  /** One pixel of the screen, in units. */
  pixel: number;
}

/** In pixels: how far a dropped point may lie from the line that is kept. */
const THINNING = 0.15;
/** The marker's path is stroked at its full size, so it needs no width of its own. */
const MARKER_PRESSURE = 0.01;

/** In pixels: what a tap slips. */
const SLIP = 3;

/** A tap has no time to press, and leaves a dot as wide as the pen all the same. */
function withDots(pts: number[], size: number, pixel: number): number[] {
  const [left, top, right, bottom] = strokeBounds({ pts });
  const isDot = Math.hypot(right - left, bottom - top) <= Math.max(size, SLIP * pixel);
  return isDot ? pts.map((value, at) => (at % 3 === 2 ? 1 : value)) : pts;
}

/** Takes the steps out of a line of whole pixels; its ends stay, and so does all that is larger than a step. */
const smoothed = (pts: number[], pixel: number): number[] =>
  pts.map((value, at) => {
    if (at < 3 || at >= pts.length - 3) return value;
    const even = (pts[at - 3]! + 2 * value + pts[at + 3]!) / 4;
    const isPressure = at % 3 === 2;
    return isPressure ? even : Math.min(value + pixel / 2, Math.max(value - pixel / 2, even));
  });

/** What is folded away, or stands behind its translation, is neither erased nor caught. */
function inSight(target: InkTarget): (top: number, bottom?: number) => boolean {
  const slices = slicesOf(target);
  return (top, bottom) => slices.some((slice) => shows(slice, top, bottom));
}

export function draw({ target, trace, pixel }: Sheet, tool: 'pen' | 'marker', state: InkState): Gesture {
  const [color, size] = [state[`${tool}Color`], sizeOf(state, tool) * target.sizeFactor];
  const pts: number[] = [];
  const line = () => thinPoints(smoothed(pts, pixel), THINNING * pixel);
  trace.setAttribute('class', `ink-${tool}`);
  Object.assign(trace.style, { color: inkCss(color), strokeWidth: size });
  return {
    move(points) {
      for (const [x, y, pressure] of points) {
        const isStill = pts.length > 0 && Math.hypot(x - pts.at(-3)!, y - pts.at(-2)!) < pixel / 2;
        if (!isStill) pts.push(x, y, tool === 'marker' ? MARKER_PRESSURE : pressure);
      }
      trace.setAttribute('d', strokeOutline({ pts: line(), size }));
    },
    finish() {
      if (pts.length === 0) return;
      const drawn = tool === 'pen' ? withDots(line(), size, pixel) : line();
      addStroke(target, roundStroke({ id: newId(), tool, color, size, pts: drawn }, DIGITS));
    },
  };
}

export function erase({ target, trace }: Sheet, state: InkState): Gesture {
  const radius = (state.eraserSize * target.sizeFactor) / 2;
  const before = target.content.ink;
  let ink = before;
  let last: InkPoint | undefined;
  const isInSight = inSight(target);
  trace.setAttribute('class', 'ink-ring');
  /** A quick hand leaves gaps between its points. */
  const along = (points: InkPoint[]): number[] =>
    points.flatMap((point) => {
      const [x, y] = last ?? point;
      const [dx, dy] = [point[0] - x, point[1] - y];
      const steps = Math.max(1, Math.ceil((2 * Math.hypot(dx, dy)) / radius));
      last = point;
      return Array.from({ length: steps }, (_, i) => [x + (dx * (i + 1)) / steps, y + (dy * (i + 1)) / steps] as const)
        .filter(([, height]) => isInSight(height))
        .flat();
    });
  return {
    move(points) {
      const way = along(points);
      trace.setAttribute('d', strokeOutline({ pts: way.slice(-2), size: 2 * radius }));
      const hit = new Set(ink.filter((stroke) => strokeHit(stroke, way, radius) && isInSight(...extentOf(stroke))));
      if (hit.size === 0) return;
      const remains = (stroke: Stroke) =>
        state.eraserMode === 'partial' ? (cutStroke(stroke, way, radius) ?? stroke) : [];
      ink = ink.flatMap((stroke) => (hit.has(stroke) ? remains(stroke) : stroke));
      preview(target, { ...target.content, ink });
    },
    finish() {
      const [were, are] = [new Set(before), new Set(ink)];
      const gone = [...were.difference(are)].map(({ id }) => id);
      if (gone.length > 0) eraseStrokes(target, gone, [...are.difference(were)]);
    },
  };
}

export function encircle({ target, trace }: Sheet): Gesture {
  const polygon: number[] = [];
  trace.setAttribute('class', 'ink-lasso');
  const isMostlyInside = ({ pts }: Stroke) =>
    pts.filter((x, at) => at % 3 === 0 && insidePolygon(x, pts[at + 1]!, polygon)).length > pts.length / 6;
  return {
    move(points) {
      for (const [x, y] of points) polygon.push(x, y);
      trace.setAttribute('d', `M${polygon.join(' ')}Z`);
    },
    finish() {
      const isInSight = inSight(target);
      const texts = [...textRects(target)].filter(
        ([, [x, y, w, h]]) => insidePolygon(x + w / 2, y + h / 2, polygon) && isInSight(y, y + h),
      );
      const strokes = target.content.ink.filter((stroke) => isMostlyInside(stroke) && isInSight(...extentOf(stroke)));
      const ids = [...strokes.map(({ id }) => id), ...texts.map(([id]) => id)];
      select(target, ids.length > 0 ? new Set(ids) : null);
    },
  };
}
