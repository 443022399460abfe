/**
 * Watches pointer events on the whole document and clicks an element itself when a touch tap
 * brought no click. A press stores the tap, movement can spoil it, and the release checks it and
 * starts a short timer. Any click that arrives meanwhile stops that timer, so a tap isn't counted
 * twice. This happens only within a limited time after a cancelled gesture.
 */
const tappable = 'button, [role="button"], [role="tab"], [role="menuitem"], a[href], summary, label';
const excluded =
  '.step-slider, .edge-resizer, [draggable="true"], input, textarea, select, [contenteditable="true"], [contenteditable=""]';

/**
 * In pixels; the three below are in milliseconds.
 */
const farthest = 10;
const longest = 500;
const afterCancel = 1500;
const patience = 120;

interface Tap {
  pointer: number;
  x: number;
  y: number;
  time: number;
  element: Element | null;
  moved: boolean;
}

function tappableAt(target: EventTarget | null): Element | null {
  // An excluded ancestor wins, so a button inside something draggable is left alone.
  if (!(target instanceof Element) || target.closest(excluded)) return null;
  return target.closest(tappable);
}

const isDisabled = (element: Element): boolean =>
  element.matches(':disabled') || element.getAttribute('aria-disabled') === 'true';

/**
 * Browsers swallow the click of a clean tap made shortly after a cancelled touch gesture. This clicks for them when
 * no click has come on its own.
 */
export function installTapRescue(): void {
  let tap: Tap | undefined;
  // Until a gesture is cancelled, the time since then is infinite and no tap qualifies.
  let cancelled = Number.NEGATIVE_INFINITY;
  let pending: ReturnType<typeof setTimeout> | undefined;
  // Capturing hears events even when a handler further in stops them.
  const passive = { capture: true, passive: true };

  document.addEventListener(
    'pointerdown',
    (event) => {
      clearTimeout(pending);
      const { pointerId: pointer, clientX: x, clientY: y, timeStamp: time } = event;
      const touch = event.isPrimary && event.pointerType === 'touch';
      // A second finger or a mouse press also ends the tap that was stored.
      tap = touch ? { pointer, x, y, time, element: tappableAt(event.target), moved: false } : undefined;
    },
    passive,
  );

  document.addEventListener(
    'pointermove',
    ({ pointerId, clientX, clientY }) => {
      // Coming back to the start doesn't undo this.
      if (tap?.pointer === pointerId && Math.hypot(clientX - tap.x, clientY - tap.y) > farthest) tap.moved = true;
    },
    passive,
  );

  document.addEventListener(
    'pointercancel',
    () => {
      cancelled = performance.now();
      tap = undefined;
    },
    passive,
  );

  document.addEventListener('click', () => clearTimeout(pending), true);

  document.addEventListener(
    'pointerup',
    (event) => {
      const done = tap;
      tap = undefined;
      if (!done?.element || done.pointer !== event.pointerId || done.moved) return;
      if (event.timeStamp - done.time > longest || performance.now() - cancelled > afterCancel) return;
      const { element } = done;
      const released = document.elementFromPoint(event.clientX, event.clientY);
      // Compares the tappable ancestors, so pressing a button's icon and releasing on its text
      // still counts.
      if (tappableAt(released) !== element || isDisabled(element)) return;
      clearTimeout(pending);
      pending = setTimeout(() => {
        // The element may have left the page during the wait.
        if (element.isConnected) (element as HTMLElement).click();
      }, patience);
    },
    passive,
  );
}
