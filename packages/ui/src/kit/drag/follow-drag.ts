import { swallowNextClick } from '../controls/index.ts';
import { createEdgeScroller, type Scrollable } from './edge-scroller.ts';

export interface DragOptions {
  /** Captures the pointer once it is a drag, so it must stay in the page while the view scrolls. */
  element: Element;
  /** How far the pointer goes, in CSS pixels, before the press is a drag. Until then nothing is captured. */
  threshold?: number;
  /** Only the way along it counts for the threshold, and only along it the view scrolls. */
  axis?: 'x' | 'y';
  /** Scrolls while the pointer is at its edge, and stays where it is otherwise. */
  scroll?: Scrollable | null;
  /** The pointer or the view under it has moved. Without it a press can only be a click. */
  move?: (event: PointerEvent) => void;
  /** The pointer was let go after a drag. */
  done?: (event: PointerEvent) => void;
  /** The pointer was let go before it was a drag. */
  click?: (event: PointerEvent) => void;
  /** Puts back what the press and its moves have changed. */
  cancel?: () => void;
}

/** A view scrolls only after a move: a click near its edge may tremble. */
const STEADY = 4;
const LEFT_BUTTON = 1;

/** What is dragged now, with the views that are held by it. */
const running = new Map<() => void, DragOptions>();

export const isDragging = (): boolean => running.size > 0;

export function cancelDrags(): void {
  for (const cancel of [...running.keys()]) cancel();
}

/** Whether something is dragged over a view, which then doesn't follow the playhead. */
export const isDraggedOver = (view: Scrollable): boolean => [...running.values()].some(({ scroll }) => scroll === view);

/**
 * Follows a press until its pointer is let go. Ends with one of `done`, `click` and `cancel`: the last when Escape is
 * pressed, `cancelDrags` is called, the system takes the pointer away, or the element leaves the page. Gives the function
 * that cancels.
 */
export function followDrag(
  press: Pick<PointerEvent, 'pointerId' | 'clientX' | 'clientY'>,
  options: DragOptions,
): () => void {
  const { element, threshold = 0, axis, scroll, move, done, click, cancel } = options;
  const { pointerId } = press;
  const listening = new AbortController();
  const { signal } = listening;
  const removal = new MutationObserver(() => element.isConnected || abort());
  let last: Pick<PointerEvent, 'clientX' | 'clientY'> = press;
  let started = false;
  let moved = false;

  const way = ({ clientX, clientY }: PointerEvent) => {
    const dx = axis === 'y' ? 0 : clientX - press.clientX;
    const dy = axis === 'x' ? 0 : clientY - press.clientY;
    return Math.hypot(dx, dy);
  };
  const scroller =
    scroll &&
    createEdgeScroller({
      from: { x: press.clientX, y: press.clientY },
      box: () => scroll.box(),
      horizontal: axis !== 'y',
      vertical: axis !== 'x',
      scrollBy: (dx, dy) => scroll.scrollBy(dx, dy),
      redo: () => move?.(last as PointerEvent),
    });

  const start = () => {
    started = true;
    running.set(abort, options);
    try {
      element.setPointerCapture(pointerId);
    } catch {
      // The pointer may be gone already, and its end on the way.
    }
  };
  const end = () => {
    listening.abort();
    removal.disconnect();
    scroller?.stop();
    running.delete(abort);
    // Where a press may be a click, a drag is none.
    if (started && threshold > 0) swallowNextClick();
  };
  const abort = () => {
    if (signal.aborted) return;
    end();
    cancel?.();
  };
  const goTo = (event: PointerEvent) => {
    if (!started && way(event) < threshold) return;
    if (!started && !move) {
      abort();
      return;
    }
    if (!started) start();
    last = event;
    move?.(event);
    moved ||= way(event) >= STEADY;
    if (moved) scroller?.move(event.clientX, event.clientY);
  };

  const on = <Type extends keyof WindowEventMap>(type: Type, act: (event: WindowEventMap[Type]) => void) =>
    window.addEventListener(type, act, { capture: true, signal });
  const onOwn = (
    type: 'pointermove' | 'pointerup' | 'pointercancel' | 'lostpointercapture',
    act: (event: PointerEvent) => void,
  ) => on(type, (event) => event.pointerId === pointerId && act(event));

  onOwn('pointermove', (event) => {
    // The button was let go where the page couldn't hear it.
    if (event.buttons & LEFT_BUTTON) goTo(event);
    else abort();
  });
  onOwn('pointerup', (event) => {
    if (event.clientX !== last.clientX || event.clientY !== last.clientY) goTo(event);
    if (signal.aborted) return;
    end();
    if (started) done?.(event);
    else click?.(event);
  });
  onOwn('pointercancel', abort);
  onOwn('lostpointercapture', () => started && !element.hasPointerCapture(pointerId) && abort());
  on('pointerdown', (event) => {
    // A second finger does nothing. Another first one means that this one's end was lost.
    if (event.isPrimary) abort();
    else event.stopPropagation();
  });
  on('contextmenu', (event) => {
    if (!moved) return;
    event.preventDefault();
    event.stopPropagation();
  });
  on('keydown', (event) => {
    if (event.key !== 'Escape' || !started) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    abort();
  });
  // React would look through the whole page for who else listens, in every frame.
  for (const type of ['pointermove', 'mousemove'])
    document.addEventListener(type, (event) => started && event.stopPropagation(), { capture: true, signal });
  removal.observe(document, { childList: true, subtree: true });
  if (threshold === 0) start();
  return abort;
}
