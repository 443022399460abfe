/*
 * Converts between ticks and values and the pixels of one automation lane, and finds the point
 * under the pointer by the same conversion. Higher values lie nearer the top.
 */
import type { ControlPointRow, TimelineView } from '@lumivane/core/music';
import type { LaneSpec } from '../model/index.ts';

/** Above and below the values, so that points at the ends can be seen and pressed. */
const INSET = 6;
const HIT = 7;

export interface LaneBox {
  view: TimelineView;
  height: number;
  spec: LaneSpec;
}

/**
 * At least 1, as others divide by it; a height of 112 gives 100.
 */
export const usableHeight = (height: number): number => Math.max(1, height - 2 * INSET);

export const xOfTick = ({ pxPerTick, originTick }: TimelineView, tick: number): number =>
  (tick - originTick) * pxPerTick;
export const tickOfX = ({ pxPerTick, originTick }: TimelineView, x: number): number =>
  Math.max(0, originTick + x / pxPerTick);

export function yOfValue({ height, spec: { min, max } }: LaneBox, value: number): number {
  // Needs max above min. In a range of 0 to 100 at height 112, value 25 lands at 6 + 75 = 81.
  const share = (Math.min(Math.max(value, min), max) - min) / (max - min);
  return INSET + (1 - share) * usableHeight(height);
}

export function valueOfY({ height, spec: { min, max } }: LaneBox, y: number): number {
  const share = 1 - (y - INSET) / usableHeight(height);
  return min + Math.min(Math.max(share, 0), 1) * (max - min);
}

/** The nearest point under a place. */
export function hitPoint(
  box: LaneBox,
  points: readonly ControlPointRow[],
  x: number,
  y: number,
): ControlPointRow | undefined {
  let found: ControlPointRow | undefined;
  let nearest = HIT;
  for (const point of points) {
    const across = xOfTick(box.view, point.tick) - x;
    // The points must be sorted by tick: all later ones lie further right.
    if (across > HIT) break;
    const distance = Math.hypot(across, yOfValue(box, point.value) - y);
    // At equal distance the later point wins.
    if (distance > nearest) continue;
    nearest = distance;
    found = point;
  }
  return found;
}
