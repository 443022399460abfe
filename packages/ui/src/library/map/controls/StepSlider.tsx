/*
 * Draws a slider whose value belongs to the parent. Pointer and arrow keys both end in `set`,
 * which reports only a changed value within 0 and `max`; while the pointer is held, a bubble shows
 * the value. With a `max` of 0 it is drawn switched off.
 */
import { type KeyboardEvent, useState } from 'react';
import { INSET, stepTrack, useStepDrag, xIn } from './step-track.ts';

const NARROWEST = 72;
const WIDEST = 170;
const PER_STEP = 22;

export interface StepSliderProps {
  max: number;
  value: number;
  onChange: (value: number) => void;
  'aria-label'?: string;
}

const STEPS: Record<string, number> = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 };

/** Chooses one of a few steps from 0 to `max`. */
export function StepSlider({ max, value, onChange, 'aria-label': label }: StepSliderProps) {
  const [held, setHeld] = useState(false);
  // At least one step, so a `max` of 0 still draws two ticks and a track of some length.
  const steps = Math.max(1, max);
  // Five steps take 5 * 22 + 2 * 10 = 130 pixels; one would take 42 and is widened to 72.
  const width = Math.min(WIDEST, Math.max(NARROWEST, steps * PER_STEP + 2 * INSET));
  const { xOf, stepAt } = stepTrack(0, steps, width);
  const off = max === 0;
  const set = (next: number) => {
    if (next !== value && next >= 0 && next <= max) onChange(next);
  };
  const handlers = useStepDrag(
    (event) => {
      if (off) return;
      setHeld(true);
      set(stepAt(xIn(event)));
    },
    () => setHeld(false),
  );
  const onKeyDown = (event: KeyboardEvent) => {
    const step = STEPS[event.key];
    if (step === undefined) return;
    // A known arrow key is used up even at the ends, so that the page doesn't scroll and elements
    // further out don't react to it.
    event.preventDefault();
    event.stopPropagation();
    set(value + step);
  };
  return (
    <div
      className={off ? 'step-slider off' : 'step-slider'}
      role="slider"
      tabIndex={0}
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={max}
      aria-valuenow={value}
      aria-disabled={off}
      style={{ width }}
      onKeyDown={onKeyDown}
      {...handlers}
    >
      <span className="step-rail" />
      <span className="step-fill" style={{ left: INSET, width: xOf(value) - INSET }} />
      {Array.from({ length: steps + 1 }, (_, step) => (
        <span key={step} className={step <= value ? 'step-tick on' : 'step-tick'} style={{ left: xOf(step) }} />
      ))}
      <span className="step-thumb" style={{ left: xOf(value) }} />
      {held && (
        <span className="step-bubble" style={{ left: xOf(value) }}>
          {value}
        </span>
      )}
    </div>
  );
}
