/*
 * Keeps the running count in a closure, where a late or distant click starts a new series.
 */
import type { Point } from '../../pan-zoom/index.ts';

const PAUSE = 450;
const REACH = 16;
const WANTED = 4;

/** Counts quick clicks on one spot; tells with the fourth. */
export function clickCounter() {
  let count = 0;
  let last = Number.NEGATIVE_INFINITY;
  let from: Point = { x: 0, y: 0 };
  return {
    reset(): void {
      count = 0;
    },
    click({ x, y }: Point, time: number): boolean {
      // Distance is measured from the first click of the series, so small shifts can't add up
      // unnoticed.
      if (count === 0 || time - last > PAUSE || Math.hypot(x - from.x, y - from.y) > REACH) {
        count = 0;
        from = { x, y };
      }
      last = time;
      count = (count + 1) % WANTED;
      return count === 0;
    },
  };
}
