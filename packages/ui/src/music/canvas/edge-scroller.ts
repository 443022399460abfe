/** How near to an edge a drag begins to scroll. */
const ZONE = 32;
const FASTEST = 1400;
const LONGEST_STEP = 0.05;

export interface EdgeScroller {
  move(x: number, y: number): void;
  stop(): void;
}

export interface EdgeScrollerOptions {
  box: () => DOMRect;
  horizontal?: boolean;
  vertical?: boolean;
  /** Tells whether anything moved. */
  scrollBy(dx: number, dy: number): boolean;
  /** The drag computes its target anew at the new place. */
  redo(): void;
}

/** From -1 to 1: how deep a position lies in the zone at either edge; beyond the edge it is at its fastest. */
function depth(at: number, from: number, to: number): number {
  const zone = Math.min(ZONE, (to - from) / 3);
  if (at < from + zone) return -Math.min(1, (from + zone - at) / zone);
  if (at > to - zone) return Math.min(1, (at - to + zone) / zone);
  return 0;
}

const velocity = (speed: number) => Math.sign(speed) * speed * speed * FASTEST;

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
    const x = horizontal ? depth(pointer.x, left, right) : 0;
    const y = vertical ? depth(pointer.y, top, bottom) : 0;
    if (x === 0 && y === 0) {
      last = undefined;
      return;
    }
    const seconds = last === undefined ? 1 / 60 : Math.min(LONGEST_STEP, (now - last) / 1000);
    last = now;
    stepping = true;
    if (scrollBy(velocity(x) * seconds, velocity(y) * seconds)) redo();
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
