/*
 * Lets the user paint over a row of steps and reports the result as runs. For the work in between,
 * the runs are turned into a set of single steps, changed there and merged into runs again. The
 * chosen steps belong to the parent and come back through `value`; the component itself keeps only
 * the hovered step and, in a ref, what the current drag began with.
 */
import { mergeRuns, type Run } from '@lumivane/core/library';
import { type PointerEvent, useRef, useState } from 'react';
import { INSET, stepTrack, useStepDrag, xIn } from './step-track.ts';

const NARROWEST = 110;
const WIDEST = 230;
const PER_STEP = 20;
const BEYOND = 6;

export interface StepRunsSliderProps {
  /** First and last step. */
  range: Run;
  /** The chosen steps as runs; null when none is chosen. */
  value: Run[] | null;
  onChange: (value: Run[] | null) => void;
  'aria-label'?: string;
}

/**
 * Runs are cut to the range: [2, 9] within 1 to 7 gives the steps 2 to 7.
 */
function stepsIn([from, to]: Run, runs: readonly Run[] | null): Set<number> {
  const steps = new Set<number>();
  for (const [first, last] of runs ?? [])
    for (let step = Math.max(from, first); step <= Math.min(to, last); step++) steps.add(step);
  return steps;
}

const runsOf = (steps: ReadonlySet<number>): Run[] => mergeRuns([...steps].map((step) => [step, step]));

/** Chooses any steps of a range by painting over them; beginning on a chosen step takes steps away. */
export function StepRunsSlider({ range, value, onChange, 'aria-label': label }: StepRunsSliderProps) {
  const [from, to] = range;
  const [over, setOver] = useState<number | null>(null);
  const drag = useRef<{ start: number; before: ReadonlySet<number>; adds: boolean } | null>(null);
  // Seven steps take 7 * 20 + 2 * 10 = 160 pixels; three would take 80 and are widened to 110.
  const width = Math.min(WIDEST, Math.max(NARROWEST, (to - from + 1) * PER_STEP + 2 * INSET));
  const { xOf, stepAt } = stepTrack(from, to, width);
  const chosen = stepsIn(range, value);
  const runs = runsOf(chosen);

  const handlers = useStepDrag((event, first) => {
    const step = stepAt(xIn(event));
    // The first step fixes for the whole drag whether it adds or removes, whatever the later steps
    // hold.
    if (first) drag.current = { start: step, before: chosen, adds: !chosen.has(step) };
    if (!drag.current) return;
    const { start, before, adds } = drag.current;
    // Painting starts over from the state before the press, so moving back undoes what was passed:
    // from nothing chosen, 1 to 4 and back to 2 leaves [1, 2].
    const next = new Set(before);
    for (let at = Math.min(start, step); at <= Math.max(start, step); at++) adds ? next.add(at) : next.delete(at);
    const painted = runsOf(next);
    // Pointer moves within one step give the same runs and are not reported. An empty choice is
    // reported as null, not as an empty list.
    if (JSON.stringify(painted) !== JSON.stringify(runs)) onChange(painted.length > 0 ? painted : null);
  });
  // Takes the place of the drag's own move handler in the element's props, so it has to pass the
  // event on.
  const onPointerMove = (event: PointerEvent<HTMLElement>) => {
    setOver(stepAt(xIn(event)));
    handlers.onPointerMove(event);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be painted over
    <div
      className="step-slider runs"
      role="group"
      aria-label={label}
      style={{ width }}
      {...handlers}
      onPointerMove={onPointerMove}
      onPointerLeave={() => setOver(null)}
    >
      <span className="step-rail" />
      {runs.map(([first, last]) => (
        <span
          key={first}
          className="step-run"
          style={{ left: xOf(first) - BEYOND, width: xOf(last) - xOf(first) + 2 * BEYOND }}
        />
      ))}
      {Array.from({ length: to - from + 1 }, (_, at) => (
        <span
          key={from + at}
          className={chosen.has(from + at) ? 'step-tick on' : 'step-tick'}
          style={{ left: xOf(from + at) }}
        />
      ))}
      <span className="step-end" style={{ left: xOf(from) }}>
        {from}
      </span>
      <span className="step-end" style={{ left: xOf(to) }}>
        {to}
      </span>
      {over !== null && (
        <span className="step-bubble" style={{ left: xOf(over) }}>
          {over}
        </span>
      )}
    </div>
  );
}
