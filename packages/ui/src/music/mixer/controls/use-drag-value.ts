import type { MouseEvent, PointerEvent } from 'react';
import { useEffect, useRef } from 'react';
import { clamp } from '../../state/index.ts';
import type { ValueHandle } from './value-handle.ts';

interface DragOptions {
  value: number;
  toPosition(value: number): number;
  fromPosition(position: number): number;
  /** Pixels for the whole way. */
  travel(element: HTMLElement): number;
  axis: 'x' | 'y';
  reset: number;
  handle: ValueHandle;
  disabled?: boolean;
}

interface Anchor {
  at: number;
  position: number;
  value: number;
  pointer: number;
  moved: boolean;
  fine: boolean;
  ungrouped: boolean;
}

const MOVED_PX = 2;
const FINE = 0.1;
const EXACT = 0.01;

const isUngrouped = ({ ctrlKey, metaKey }: MouseEvent) => ctrlKey && !metaKey;

/** Pointer handlers of a value control. Alt makes it fine; Alt and a click, or a double click, resets it. */
export function useDragValue(options: DragOptions) {
  const { value, toPosition, fromPosition, travel, axis, reset, handle, disabled } = options;
  const drag = useRef<Anchor | null>(null);
  const at = (event: PointerEvent) => (axis === 'x' ? event.clientX : event.clientY);
  const positionOf = (of: number) => clamp(toPosition(of), 0, 1);

  const latest = useRef(handle);
  latest.current = handle;
  // A control that goes away under the pointer lets go of its value.
  useEffect(() => () => void (drag.current && latest.current.cancel()), []);

  const release = (event: PointerEvent<HTMLElement>): Anchor | null => {
    const anchor = drag.current;
    if (anchor?.pointer !== event.pointerId) return null;
    drag.current = null;
    return anchor;
  };
  const onLost = (event: PointerEvent<HTMLElement>) => release(event) && handle.cancel();

  return {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (event.button !== 0 || disabled) return;
      event.preventDefault();
      event.stopPropagation();
      const element = event.currentTarget;
      element.focus({ preventScroll: true });
      const ungrouped = isUngrouped(event);
      if (!handle.start(ungrouped)) return;
      element.setPointerCapture(event.pointerId);
      drag.current = {
        at: at(event),
        position: positionOf(value),
        value,
        pointer: event.pointerId,
        moved: false,
        fine: event.altKey,
        ungrouped,
      };
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      const anchor = drag.current;
      if (anchor?.pointer !== event.pointerId) return;
      const way = axis === 'y' ? anchor.at - at(event) : at(event) - anchor.at;
      if (!anchor.moved && Math.abs(way) <= MOVED_PX) return;
      anchor.moved = true;
      if (anchor.fine !== event.altKey) {
        // Coarse and fine meet where the pointer is, so nothing jumps.
        drag.current = { ...anchor, at: at(event), position: positionOf(value), value, fine: event.altKey };
        return;
      }
      const offset = way / Math.max(20, travel(event.currentTarget));
      const position = clamp(anchor.position + offset * (anchor.fine ? FINE : 1), 0, 1);
      const start = fromPosition(anchor.position);
      const next = fromPosition(position);
      handle.move(Math.abs(anchor.value - start) <= EXACT ? next : anchor.value + next - start);
    },
    onPointerUp(event: PointerEvent<HTMLElement>) {
      const anchor = release(event);
      if (!anchor) return;
      if (anchor.moved) {
        handle.end();
        return;
      }
      handle.cancel();
      if (anchor.fine) handle.set(reset, anchor.ungrouped);
    },
    onPointerCancel: onLost,
    onLostPointerCapture: onLost,
    onDoubleClick(event: MouseEvent<HTMLElement>) {
      event.stopPropagation();
      if (!disabled) handle.set(reset, isUngrouped(event));
    },
    onContextMenu(event: MouseEvent<HTMLElement>) {
      // On some systems a press with Ctrl asks for a menu.
      if (event.ctrlKey) event.preventDefault();
    },
  };
}
