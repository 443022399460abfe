/** How near to an edge a drag begins to scroll, in CSS pixels. A small view has narrower zones. */
const ZONE = { x: 32, y: 20 };
const LARGEST_SHARE = 1 / 6;
/** Pixels a second, for each pixel into the zone or beyond the edge. */
const GAIN = 25;
const FASTEST = 1600;
const LONGEST_STEP = 0.05;

/** A view that a drag can scroll. */
export interface Scrollable {
  /** Where it lies in the window. */
  box(): DOMRect;
  /** Tells whether anything moved. */
  scrollBy(dx: number, dy: number): boolean;
}

export interface EdgeScroller {
  move(x: number, y: number): void;
  stop(): void;
}

export interface EdgeScrollerOptions extends Scrollable {
  horizontal?: boolean;
  vertical?: boolean;
  /** The drag computes its target anew at the new place. */
  redo(): void;
}

/** In pixels a second; 0 between the zones. */
function velocity(at: number, from: number, to: number, widest: number): number {
  const zone = Math.min(widest, (to - from) * LARGEST_SHARE);
  const depth = Math.min(0, at - from - zone) + Math.max(0, at - to + zone);
  return Math.sign(depth) * Math.min(FASTEST, Math.abs(depth) * GAIN);
}

/** Scrolls a view while something is dragged to its edge. */
export function createEdgeScroller({
  box,
  horizontal = true,
  vertical = true,
  scrollBy,
  redo,
}: EdgeScrollerOptions): EdgeScroller {
  let pointer = { x: 0, y: 0 };
  let frame = 0;
  let last: number | undefined;
  let stepping = false;
  let stopped = false;

  const step = (now: number) => {
    frame = 0;
    const { left, right, top, bottom } = box();
    const x = horizontal ? velocity(pointer.x, left, right, ZONE.x) : 0;
    const y = vertical ? velocity(pointer.y, top, bottom, ZONE.y) : 0;
    if (x === 0 && y === 0) {
      last = undefined;
      return;
    }
    const seconds = last === undefined ? 1 / 60 : Math.min(LONGEST_STEP, (now - last) / 1000);
    last = now;
    stepping = true;
    if (scrollBy(x * seconds, y * seconds)) redo();
    stepping = false;
    if (!stopped) frame = requestAnimationFrame(step);
  };

  return {
    move(x, y) {
      pointer = { x, y };
      if (!frame && !stepping && !stopped) frame = requestAnimationFrame(step);
    },
    stop() {
      stopped = true;
      cancelAnimationFrame(frame);
      last = undefined;
    },
  };
}
