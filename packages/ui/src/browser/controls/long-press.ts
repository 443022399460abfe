import { type MouseEvent, type TouchEvent, useEffect, useRef } from 'react';

const HOLD = 550;
const QUIET = 800;

/** Handlers by which a right click or a held finger runs the action; the click that ends such a press does nothing. */
export function useLongPress(action: (at: { x: number; y: number }) => void) {
  const press = useRef<{ timer?: ReturnType<typeof setTimeout>; ranAt: number }>({ ranAt: -Infinity }).current;
  const isFresh = () => performance.now() - press.ranAt < QUIET;
  const cancel = () => clearTimeout(press.timer);
  useEffect(() => () => clearTimeout(press.timer), [press]);
  function run({ clientX: x, clientY: y }: { clientX: number; clientY: number }): void {
    cancel();
    if (isFresh()) return;
    press.ranAt = performance.now();
    action({ x, y });
  }
  return {
    onTouchStart({ touches }: TouchEvent): void {
      const touch = touches[0]!;
      cancel();
      press.timer = setTimeout(() => run(touch), HOLD);
    },
    onTouchMove: cancel,
    onTouchEnd: cancel,
    onTouchCancel: cancel,
    // A new press of the mouse is never the end of the last one.
    onPointerDown({ pointerType }: { pointerType: string }): void {
      if (pointerType === 'mouse') press.ranAt = -Infinity;
    },
    onContextMenu(event: MouseEvent): void {
      event.preventDefault();
      run(event);
    },
    onClickCapture(event: MouseEvent): void {
      if (isFresh() && event.currentTarget.contains(event.target as Node)) event.stopPropagation();
    },
  };
}
