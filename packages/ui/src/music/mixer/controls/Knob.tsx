/*
 * Draws a round slider for a number between `min` and `max`, turned by an upright drag or by keys.
 * Both ways of changing it start from `held`, the value set by hand if there is one, and end in
 * the handle. The arc and the hand show the value in force instead, so under automation the knob
 * can point elsewhere than where a drag begins.
 */
import type { KeyboardEvent } from 'react';
import { inForceText } from '../../automation/model/index.ts';
import { clamp } from '../../state/index.ts';
import { keyStep } from './levels.ts';
import { useDragValue } from './use-drag-value.ts';
import type { ValueHandle } from './value-handle.ts';

interface KnobProps {
  value: number;
  /** The one set by hand, while another is in force. */
  own?: number;
  min: number;
  max: number;
  reset: number;
  handle: ValueHandle;
  disabled?: boolean;
  label: string;
  /** How a value is said; its number when left out. */
  textOf?(value: number): string;
  className?: string;
}

const TRAVEL_PX = 120;
const RADIUS = 9;
/** From half past seven to half past four, through twelve. */
const SWEEP = Math.PI * 0.75;

const hundredths = (value: number) => Math.round(value * 100) / 100;
const numberText = (value: number) => String(hundredths(value));
/**
 * Angles run clockwise from twelve o'clock. SVG's y grows downwards, hence the minus: angle 0 at
 * radius 9 gives "0.00 -9.00", the top.
 */
const point = (angle: number, radius: number) =>
  `${(Math.sin(angle) * radius).toFixed(2)} ${(-Math.cos(angle) * radius).toFixed(2)}`;

export function Knob(props: KnobProps) {
  const { value, own, min, max, reset, handle, disabled, label, textOf = numberText, className } = props;
  // Linear, and it needs `max` above `min`, as equal ones would divide by zero. From 0 to 10, a
  // value of 2.5 is at 0.25.
  const toPosition = (of: number) => (of - min) / (max - min);
  const fromPosition = (position: number) => hundredths(min + position * (max - min));
  const held = own ?? value;
  const drag = useDragValue({
    value: held,
    toPosition,
    fromPosition,
    travel: () => TRAVEL_PX,
    axis: 'y',
    reset,
    handle,
    disabled,
  });
  const said = inForceText(textOf(value), own === undefined ? undefined : textOf(own));
  const onKeyDown = (event: KeyboardEvent) => {
    // 200 small or 40 large steps cross the range: from −100 to 100 that is 1 and 5.
    const step = keyStep(event, { small: (max - min) / 200, large: (max - min) / 40 });
    if (step === 0 || disabled) return;
    event.preventDefault();
    event.stopPropagation();
    handle.set(hundredths(clamp(held + step, min, max)), false);
  };
  // Positions 0, 0.5 and 1 give −135°, 0° and 135°. The clamp keeps the hand within the sweep for
  // a value out of range.
  const angleOf = (of: number) => (clamp(toPosition(of), 0, 1) * 2 - 1) * SWEEP;
  // The arc is drawn clockwise, so the smaller angle has to come first, also when the value lies
  // below `reset`.
  const angles = [angleOf(reset), angleOf(value)].sort((a, b) => a - b);
  // SVG needs to be told when an arc is more than half a turn. With `reset` at `min` and the value
  // at `max` it spans 270°, so the flag is 1.
  const large = angles[1] - angles[0] > Math.PI ? 1 : 0;
  return (
    <div
      {...drag}
      role="slider"
      tabIndex={disabled ? undefined : 0}
      aria-label={label}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={hundredths(value)}
      aria-valuetext={said}
      aria-disabled={disabled}
      title={`${label} ${said}`}
      className={['mu-mx-knob', disabled && 'off', own !== undefined && 'auto', className].filter(Boolean).join(' ')}
      onKeyDown={onKeyDown}
    >
      <svg viewBox="-12 -12 24 24" aria-hidden>
        <circle r={RADIUS} />
        <path d={`M ${point(angles[0], RADIUS)} A ${RADIUS} ${RADIUS} 0 ${large} 1 ${point(angles[1], RADIUS)}`} />
        <path className="mu-mx-hand" d={`M 0 0 L ${point(angleOf(value), 8)}`} />
      </svg>
    </div>
  );
}
