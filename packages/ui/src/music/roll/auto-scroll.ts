import { clamp, DRAG_START } from '../state/index.ts';
import type { Pointer, RollGesture } from './gestures.ts';

const ZONE = { x: 32, y: 20 };
const FASTEST = 1600;
/** Pixels a second for each pixel into the zone, or beyond the edge. */
const GAIN = 14;
const LONGEST_STEP = 0.05;

/** How deep a position lies in the zone at either end; 0 between them. */
function overshoot(at: number, length: number, widest: number): number {
  const zone = Math.min(widest, length / 6);
  if (length <= 0) return 0;
  if (at < zone) return at - zone;
  return at > length - zone ? at - (length - zone) : 0;
}

const velocity = (depth: number) => Math.sign(depth) * Math.min(FASTEST, Math.abs(depth) * GAIN);

/** Which gestures scroll the view at its edges. */
function scrolls(gesture: RollGesture, { x }: Pointer): boolean {
  switch (gesture.kind) {
    case 'velBar':
      return false;
    case 'erase':
      return true;
    case 'draw':
      return Math.abs(x - gesture.x0) >= DRAG_START;
    default:
      return gesture.moved;
  }
}

/** How far the view scrolls in this frame while a gesture is held at its edge. */
export class AutoScroll {
  #last: number | null = null;

  reset(): void {
    this.#last = null;
  }

  step(
    gesture: RollGesture,
    pointer: Pointer,
    area: { width: number; height: number; isNotes: boolean },
    now: number,
  ): { dx: number; dy: number } | null {
    const upright = area.isNotes && gesture.kind !== 'resize' && gesture.kind !== 'draw';
    const taking = scrolls(gesture, pointer);
    const x = taking ? overshoot(pointer.x, area.width, ZONE.x) : 0;
    const y = taking && upright ? overshoot(pointer.y, area.height, ZONE.y) : 0;
    if (x === 0 && y === 0) {
      this.#last = null;
      return null;
    }
    const seconds = this.#last === null ? 1 / 60 : clamp((now - this.#last) / 1000, 0, LONGEST_STEP);
    this.#last = now;
    return { dx: velocity(x) * seconds, dy: velocity(y) * seconds };
  }
}
