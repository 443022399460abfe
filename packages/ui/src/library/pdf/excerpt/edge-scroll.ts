/** How near to an edge a drag begins to scroll, and how far it scrolls at most in one frame. */
const ZONE = 48;
const FASTEST = 40;

/** Pixels to scroll in one frame while a drag is at `y`; none between the two edges' zones. */
function edgeStep(y: number, top: number, bottom: number, zone = ZONE): number {
  const step = (depth: number) => Math.min(FASTEST, Math.ceil(depth / 3));
  if (y < top + zone) return -step(top + zone - y);
  return y > bottom - zone ? step(y - bottom + zone) : 0;
}

interface EdgeScroll {
  /** Narrower for drags that are at home near the edge. */
  zone?: number;
  /** Where the pointer is, in pixels of the window. */
  at: () => { y: number };
  /** Called after the view has scrolled under the pointer. */
  scrolled: () => void;
  signal: AbortSignal;
}

/** Scrolls the view for as long as a drag is at its upper or lower edge. */
export function scrollAtEdges(view: HTMLElement, column: HTMLElement, { zone, at, scrolled, signal }: EdgeScroll) {
  const frame = () => {
    if (signal.aborted) return;
    const { top, bottom } = view.getBoundingClientRect();
    const step = edgeStep(at().y, top + column.offsetTop, bottom, zone);
    const before = view.scrollTop;
    if (step !== 0) view.scrollTop += step;
    if (view.scrollTop !== before) scrolled();
    requestAnimationFrame(frame);
  };
  requestAnimationFrame(frame);
}
