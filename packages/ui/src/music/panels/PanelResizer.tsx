import { type KeyboardEvent, type PointerEvent, useRef } from 'react';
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
  const start = useRef<{ at: number; value: number } | null>(null);
  const set = (next: number) => onChange(Math.round(clamp(next, min, max)));
  const at = (event: PointerEvent) => (axis === 'x' ? event.clientX : event.clientY);

  const onPointerDown = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    event.currentTarget.classList.add('on');
    start.current = { at: at(event), value };
  };
  const end = (event: PointerEvent<HTMLDivElement>) => {
    start.current = null;
    event.currentTarget.classList.remove('on');
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const sign = STEPS[axis][event.key];
    if (!sign || event.metaKey || event.ctrlKey || event.altKey) return;
    event.preventDefault();
    event.stopPropagation();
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
  return (
    <div
      className={className}
      onPointerDown={onPointerDown}
      onPointerMove={(event) => start.current && set(start.current.value + (at(event) - start.current.at) * direction)}
      onPointerUp={end}
      onPointerCancel={end}
      {...separator}
    />
  );
}
