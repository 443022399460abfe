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
  /** Where the drag began. */
  from: { x: number; y: number };
  horizontal?: boolean;
  vertical?: boolean;
  /** The drag computes its target anew at the new place. */
  redo(): void;
}

/** Between which places the pointer was on an axis. */
type Way = readonly [least: number, most: number];
const widened = ([least, most]: Way, at: number): Way => [Math.min(least, at), Math.max(most, at)];

/**
 * In pixels a second; 0 between the zones. What is taken hold of in a zone scrolls only on its way to the edge, so a zone
 * reaches no farther than the pointer has been.
 */
function velocity(at: number, [least, most]: Way, from: number, to: number, widest: number): number {
  const zone = Math.min(widest, (to - from) * LARGEST_SHARE);
  const before = Math.min(0, at - Math.min(from + zone, most));
  const behind = Math.max(0, at - Math.max(to - zone, least));
  return Math.sign(before + behind) * Math.min(FASTEST, Math.abs(before + behind) * GAIN);
}

/** Scrolls a view while something is dragged to its edge. */
export function createEdgeScroller({
  from,
  box,
  horizontal = true,
  vertical = true,
  scrollBy,
  redo,
}: EdgeScrollerOptions): EdgeScroller {
  let pointer = from;
  let across: Way = [from.x, from.x];
  let down: Way = [from.y, from.y];
  let frame = 0;
  let last: number | undefined;
  let stepping = false;
  let stopped = false;

  const step = (now: number) => {
    frame = 0;
    const { left, right, top, bottom } = box();
    const x = horizontal ? velocity(pointer.x, across, left, right, ZONE.x) : 0;
    const y = vertical ? velocity(pointer.y, down, top, bottom, ZONE.y) : 0;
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
      across = widened(across, x);
      down = widened(down, y);
      if (!frame && !stepping && !stopped) frame = requestAnimationFrame(step);
    },
    stop() {
      stopped = true;
      cancelAnimationFrame(frame);
      last = undefined;
    },
  };
}
