/*
 * Measures where an element stands in the window and hands the result to a callback, or null while
 * the element can't be seen. Observers and a timer both lead to the same look, which takes a fresh
 * measurement and passes it on only when it differs from the last one told. Each measurement also
 * says whether something else lies over the element. The caller must run the returned function to
 * end the timer and the observers.
 */
import type { GuestRoom } from '@lumivane/core/channels';

/** What may lie above a view and still miss every sample point. */
const FLOATING =
  '[role=menu], [role=dialog], [role=alertdialog], [role=listbox], [role=tooltip], [role=status], [role=alert], [data-floating]';
/**
 * Fractions of the width and of the height, so 25 points in all. On a view 1000 pixels wide the
 * columns lie at 30, 250, 500, 750 and 970.
 */
const SAMPLES = [0.03, 0.25, 0.5, 0.75, 0.97];
const LOOK_EVERY = 250;

function isCovered(view: HTMLElement, box: DOMRect): boolean {
  const overlaps = (element: Element) => {
    const { left, right, top, bottom, width, height } = element.getBoundingClientRect();
    const crosses =
      width > 1 && height > 1 && left < box.right && right > box.left && top < box.bottom && bottom > box.top;
    // An element that holds the view, such as a dialog around it, is no cover.
    return crosses && !element.contains(view) && element.checkVisibility({ visibilityProperty: true });
  };
  // A point outside the viewport gives null, which the view doesn't contain, so a view partly
  // scrolled out counts as covered.
  const isOther = (x: number, y: number) =>
    !view.contains(document.elementFromPoint(box.x + x * box.width, box.y + y * box.height));
  return (
    [...document.querySelectorAll(FLOATING)].some(overlaps) || SAMPLES.some((x) => SAMPLES.some((y) => isOther(x, y)))
  );
}

function roomOf(view: HTMLElement): GuestRoom | null {
  const box = view.getBoundingClientRect();
  const { x, y, width, height } = box;
  if (width < 2 || height < 2 || document.hidden || !view.checkVisibility({ visibilityProperty: true })) return null;
  const viewport = { width: innerWidth, height: innerHeight };
  return { x, y, width, height, scale: devicePixelRatio, viewport, covered: isCovered(view, box) };
}

/** Tells where the view stands whenever that changes, and null when it has gone. */
export function followRoom(view: HTMLElement, tell: (room: GuestRoom | null) => void): () => void {
  // Matches the JSON of null, so a view that starts out unseen isn't reported.
  let told = 'null';
  let frame = 0;
  function look(): void {
    frame = 0;
    const room = roomOf(view);
    if (JSON.stringify(room) === told) return;
    told = JSON.stringify(room);
    tell(room);
  }
  // A pending frame has a nonzero handle, so a burst of changes books one look.
  const soon = () => (frame ||= requestAnimationFrame(look));
  const sizes = new ResizeObserver(soon);
  const changes = new MutationObserver(soon);
  sizes.observe(view);
  changes.observe(document.body, { childList: true, subtree: true });
  // No observer sees a view that only moves, or what appears by a change of style.
  const timer = setInterval(look, LOOK_EVERY);
  look();
  return () => {
    sizes.disconnect();
    changes.disconnect();
    clearInterval(timer);
    cancelAnimationFrame(frame);
    tell(null);
  };
}
