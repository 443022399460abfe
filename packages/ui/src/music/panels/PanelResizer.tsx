/*
 * Draws a handle that changes a number by dragging, and by arrow keys too when it has a label. The
 * value belongs to the parent: both ways compute a new one, limit it and hand it to onChange.
 */
import type { KeyboardEvent, PointerEvent } from 'react';
import { followDrag } from '../../kit/drag/index.ts';
import { clamp } from '../state/index.ts';

export interface PanelResizerProps {
  axis: 'x' | 'y';
  /** Whether the value grows with the position, or against it. */
  direction: 1 | -1;
  value: number;
  min: number;
  max: number;
  onChange: (value: number) => void;
  className: string;
  /** Makes it a separator that the keyboard reaches. */
  label?: string;
  keyStep?: number;
}

const STEPS: Record<'x' | 'y', Record<string, number>> = {
  x: { ArrowLeft: -1, ArrowRight: 1 },
  y: { ArrowUp: -1, ArrowDown: 1 },
};

export function PanelResizer(props: PanelResizerProps) {
  const { axis, direction, value, min, max, onChange, className, label, keyStep = 8 } = props;
  // Drags and keys both pass through here, so neither leaves the range or reports fractions of a
  // pixel inside it.
  const set = (next: number) => onChange(Math.round(clamp(next, min, max)));
  const at = ({ clientX, clientY }: MouseEvent) => (axis === 'x' ? clientX : clientY);

  const onPointerDown = ({ nativeEvent, currentTarget }: PointerEvent<HTMLDivElement>) => {
    if (nativeEvent.button !== 0) return;
    nativeEvent.preventDefault();
    const { classList } = currentTarget;
    const end = () => classList.remove('on');
    classList.add('on');
    followDrag(nativeEvent, {
      element: currentTarget,
      // Measured from the press, not from the last move, so rounding doesn't add up. From 300 with
      // direction -1, 40 pixels to the left give 300 + -40 * -1 = 340.
      move: (moved) => set(value + (at(moved) - at(nativeEvent)) * direction),
      done: end,
      cancel() {
        end();
        // Goes back to the value at the time of the press.
        onChange(value);
      },
    });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const sign = STEPS[axis][event.key];
    if (!sign || event.metaKey || event.ctrlKey || event.altKey) return;
    event.preventDefault();
    event.stopPropagation();
    // With direction -1, ArrowLeft gives -1 * -1 * 8, so the value grows by 8.
    set(value + sign * direction * keyStep);
  };
  const separator = label !== undefined && {
    role: 'separator',
    tabIndex: 0,
    'aria-label': label,
    'aria-orientation': axis === 'y' ? ('horizontal' as const) : ('vertical' as const),
    'aria-valuenow': value,
    'aria-valuemin': min,
    'aria-valuemax': max,
    onKeyDown,
  };
  return <div className={className} onPointerDown={onPointerDown} {...separator} />;
}
