/*
 * Draws a range input whose number belongs to the caller, hands the filled share to the style
 * sheet and can lay decorative tick marks beside it. Changes go out through `onChange`, and
 * releasing the pointer or a key reports the input's present number through `onCommit`.
 */
import type { CSSProperties } from 'react';

export interface RangeSliderProps {
  value: number;
  min: number;
  max: number;
  step?: number;
  /** Draws tick marks: `true` for one at every step, or their number. */
  ticks?: boolean | number;
  /** Called with the number on every change. */
  onChange: (value: number) => void;
  /** Called with the number when the pointer or a key is released. */
  onCommit?: (value: number) => void;
  disabled?: boolean;
  className?: string;
  title?: string;
  onDoubleClick?: () => void;
  'aria-label'?: string;
}

const MOST_TICKS = 41;

function tickCount(ticks: boolean | number | undefined, min: number, max: number, step: number): number {
  if (typeof ticks === 'number') return Math.min(MOST_TICKS, Math.max(0, Math.floor(ticks)));
  // Both ends count, so 0 to 10 by 1 gives 11 marks. A range needing more than 41 gets none, while
  // a requested number is cut to 41.
  const steps = Math.floor((max - min) / step) + 1;
  return ticks && max > min && steps <= MOST_TICKS ? steps : 0;
}

export function RangeSlider(props: RangeSliderProps) {
  const { value, min, max, step = 1, ticks, onChange, onCommit, disabled, className, title, onDoubleClick } = props;
  // An empty range gives 0 instead of dividing by zero. 30 between 20 and 40 gives 0.5, so `--p`
  // becomes 50%.
  const filled = max > min ? Math.min(1, Math.max(0, (value - min) / (max - min))) : 0;
  const marks = tickCount(ticks, min, max, step);
  const commit =
    onCommit && ((event: { currentTarget: HTMLInputElement }) => onCommit(Number(event.currentTarget.value)));
  const input = (
    <input
      type="range"
      className={marks === 0 && className ? `rg ${className}` : 'rg'}
      style={{ '--f': filled, '--p': `${filled * 100}%` } as CSSProperties}
      min={min}
      max={max}
      step={step}
      value={value}
      disabled={disabled}
      title={title}
      aria-label={props['aria-label'] ?? title}
      onChange={(event) => onChange(Number(event.currentTarget.value))}
      onPointerUp={commit}
      onPointerCancel={commit}
      onKeyUp={commit}
      onDoubleClick={onDoubleClick}
    />
  );
  // `className` goes to the outermost element: the input here, the wrapper below.
  if (marks === 0) return input;
  return (
    <span className={className ? `rg-wrap ${className}` : 'rg-wrap'}>
      {input}
      <span className="rg-ticks" aria-hidden="true">
        {Array.from({ length: marks }, (_, index) => (
          <i key={index} />
        ))}
      </span>
    </span>
  );
}
