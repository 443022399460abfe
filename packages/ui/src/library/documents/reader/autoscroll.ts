import { type RefObject, useEffect } from 'react';
import { caretAt } from '../text/caret.ts';

/** How far below the bar a drag already scrolls, and how far it scrolls at most in one frame, in pixels. */
const MARGIN = 48;
const FASTEST = 40;

/**
 * Scrolls up while text is being selected under a bar that lies over the view: the pointer can't leave the view there,
 * so the browser does not scroll by itself. `belowBar` begins where the bar ends.
 */
export function useSelectionAutoscroll(
  scroller: RefObject<HTMLElement | null>,
  belowBar: RefObject<HTMLElement | null>,
): void {
  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const listening = new AbortController();
    const { signal } = listening;
    let pointer: { x: number; y: number } | null = null;
    let running = 0;
    const frame = () => {
      running = 0;
      const offset = belowBar.current?.offsetTop ?? 0;
      if (!pointer || offset === 0) return;
      const { top, left, right } = element.getBoundingClientRect();
      const guard = top + offset;
      const depth = guard + MARGIN - pointer.y;
      if (depth <= 0) return;
      const selection = getSelection();
      if (selection && !selection.isCollapsed && element.contains(selection.anchorNode)) {
        element.scrollTop -= Math.min(FASTEST, Math.ceil(depth / 3));
        const x = Math.max(left + 1, Math.min(pointer.x, right - 1));
        const caret = caretAt(x, Math.max(pointer.y, guard + 1));
        if (caret?.node instanceof Text && element.contains(caret.node)) selection.extend(caret.node, caret.offset);
      }
      running = requestAnimationFrame(frame);
    };
    element.addEventListener(
      'pointerdown',
      ({ button, pointerType, clientX: x, clientY: y }) => {
        if (button === 0 && pointerType === 'mouse') pointer = { x, y };
      },
      { signal },
    );
    const move = ({ clientX: x, clientY: y }: PointerEvent) => {
      if (!pointer) return;
      pointer = { x, y };
      running ||= requestAnimationFrame(frame);
    };
    const stop = () => {
      pointer = null;
    };
    window.addEventListener('pointermove', move, { signal });
    for (const end of ['pointerup', 'pointercancel'] as const) window.addEventListener(end, stop, { signal });
    return () => {
      listening.abort();
      cancelAnimationFrame(running);
    };
  }, [scroller, belowBar]);
}
