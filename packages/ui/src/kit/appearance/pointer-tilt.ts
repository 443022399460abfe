/** The containers within which elements turn towards the pointer. */
const AREA = '[data-look-area]';
/**
 * Keeps small elements from turning fully at the slightest offset: a box 16 px wide is reckoned
 * with a depth of 24.
 */
const LEAST_DEPTH = 24;

interface Tracker {
  elements: Set<HTMLElement>;
  stop: () => void;
}

/**
 * One tracker for each area, so elements in the same area share a pair of listeners and one frame.
 */
const trackers = new Map<Element, Tracker>();

/** Turns an element towards a point of the window; the style sheet draws the turn from `--lx`, `--ly` and `--lax`. */
export function lookAt(element: HTMLElement, x: number, y: number): void {
  const box = element.getBoundingClientRect();
  // A box without width isn't laid out and has no centre to turn from.
  if (box.width === 0) return;
  const dx = x - (box.left + box.width / 2);
  const dy = y - (box.top + box.height / 2);
  // The depth is the third side, so the distance is never zero and the ratios stay within -1 and
  // 1. With a width of 100 and the pointer 100 px to the right, `--lx` is 100 / 141.4 = 0.707.
  const distance = Math.hypot(dx, dy, Math.max(LEAST_DEPTH, box.width));
  element.dataset.look = '';
  element.style.setProperty('--lx', (dx / distance).toFixed(3));
  element.style.setProperty('--ly', (dy / distance).toFixed(3));
  element.style.setProperty('--lax', Math.abs(dx / distance).toFixed(3));
}

function lookAhead(element: HTMLElement): void {
  delete element.dataset.look;
  for (const name of ['--lx', '--ly', '--lax']) element.style.removeProperty(name);
}

function track(area: Element): Tracker {
  const elements = new Set<HTMLElement>();
  let frame: number | null = null;
  let [x, y] = [0, 0];
  const onMove = (event: Event) => {
    const pointer = event as PointerEvent;
    if (pointer.pointerType === 'touch') return;
    x = pointer.clientX;
    y = pointer.clientY;
    // Several moves before a frame lead to one pass, which reads the latest x and y.
    frame ??= requestAnimationFrame(() => {
      frame = null;
      for (const element of elements) lookAt(element, x, y);
    });
  };
  const onLeave = () => {
    // A frame still waiting would turn the elements again after they were straightened.
    if (frame !== null) cancelAnimationFrame(frame);
    frame = null;
    for (const element of elements) lookAhead(element);
  };
  area.addEventListener('pointermove', onMove, { passive: true });
  area.addEventListener('pointerleave', onLeave, { passive: true });
  return {
    elements,
    stop: () => {
      if (frame !== null) cancelAnimationFrame(frame);
      area.removeEventListener('pointermove', onMove);
      area.removeEventListener('pointerleave', onLeave);
    },
  };
}

/** Lets an element follow the pointer within its area, until the returned function is called. */
export function followPointer(element: HTMLElement): () => void {
  // Without a marked area, the element follows only the pointer over itself.
  const area = element.closest(AREA) ?? element;
  const tracker = trackers.get(area) ?? track(area);
  trackers.set(area, tracker);
  tracker.elements.add(element);
  return () => {
    tracker.elements.delete(element);
    lookAhead(element);
    // The second check makes a repeated call harmless: by then the area may belong to a newer
    // tracker.
    if (tracker.elements.size > 0 || trackers.get(area) !== tracker) return;
    tracker.stop();
    trackers.delete(area);
  };
}
