import { type MouseEvent, type PointerEvent, useRef } from 'react';
import { followDrag } from '../../../kit/drag/index.ts';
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

const MOVED_PX = 2;
const FINE = 0.1;
const EXACT = 0.01;

/** Ctrl leaves the rest of a mixer group alone. */
export const isUngrouped = ({ ctrlKey, metaKey }: Pick<MouseEvent, 'ctrlKey' | 'metaKey'>) => ctrlKey && !metaKey;

/** Pointer handlers of a value control. Alt makes it fine; Alt and a click, or a double click, resets it. */
export function useDragValue(options: DragOptions) {
  const { toPosition, fromPosition, travel, axis, reset, handle, disabled } = options;
  // The value that shows changes with each move.
  const latest = useRef(options);
  latest.current = options;

  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0 || disabled) return;
    event.preventDefault();
    event.stopPropagation();
    const { nativeEvent, currentTarget: element } = event;
    element.focus({ preventScroll: true });
    const ungrouped = isUngrouped(event);
    if (!handle.start(ungrouped)) return;
    const along = ({ clientX, clientY }: globalThis.PointerEvent) => (axis === 'x' ? clientX : -clientY);
    const anchorAt = (at: globalThis.PointerEvent) => {
      const { value } = latest.current;
      return { at: along(at), value, position: clamp(toPosition(value), 0, 1), fine: at.altKey };
    };
    let anchor = anchorAt(nativeEvent);
    let moved = false;
    followDrag(nativeEvent, {
      element,
      move(at) {
        const way = along(at) - anchor.at;
        if (!moved && Math.abs(way) <= MOVED_PX) return;
        moved = true;
        if (anchor.fine !== at.altKey) {
          // Coarse and fine meet where the pointer is, so nothing jumps.
          anchor = anchorAt(at);
          return;
        }
        const offset = way / Math.max(20, travel(element));
        const start = fromPosition(anchor.position);
        const next = fromPosition(clamp(anchor.position + offset * (anchor.fine ? FINE : 1), 0, 1));
        handle.move(Math.abs(anchor.value - start) <= EXACT ? next : anchor.value + next - start);
      },
      done() {
        if (moved) {
          handle.end();
          return;
        }
        handle.cancel();
        if (anchor.fine) handle.set(reset, ungrouped);
      },
      cancel: () => handle.cancel(),
    });
  };

  return {
    onPointerDown,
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
