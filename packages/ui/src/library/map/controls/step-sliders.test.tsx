/*
 * Drives both sliders with pointer and key events and checks what they report. `show` renders one
 * and gives it a made-up size, `point` aims at a drawn tick, and `drag` strings such events
 * together. The small wrappers `Steps` and `Runs` hold the value as a parent would, so each event
 * meets the result of the one before.
 */
import type { Run } from '@lumivane/core/library';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { StepRunsSlider, StepSlider } from '../index.ts';

// Tells React that updates in this environment are wrapped in act.
(globalThis as { IS_REACT_ACT_ENVIRONMENT?: boolean }).IS_REACT_ACT_ENVIRONMENT = true;

let unmount: () => void;
let track: HTMLElement;
const changed = vi.fn();

function show(element: React.ReactNode): void {
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  unmount = () => act(() => root.unmount());
  act(() => root.render(element));
  track = place.querySelector('.step-slider') as HTMLElement;
  const width = Number.parseFloat(track.style.width);
  Object.defineProperty(track, 'offsetWidth', { value: width });
  // The page draws it at twice its size.
  track.getBoundingClientRect = () => new DOMRect(40, 0, width * 2, 56);
}

const point = (type: string, step: number) => {
  // Ticks are counted from 0, so in `Runs` index 0 is step 1.
  const tick = track.querySelectorAll<HTMLElement>('.step-tick')[step] as HTMLElement;
  // The 3 screen pixels are 1.5 on the slider, too few to round to another step.
  const clientX = 40 + Number.parseFloat(tick.style.left) * 2 + 3;
  act(() => void track.dispatchEvent(new MouseEvent(type, { bubbles: true, clientX, button: 0 })));
};
const drag = (...steps: number[]) => {
  point('pointerdown', steps[0] as number);
  for (const step of steps) point('pointermove', step);
  point('pointerup', steps.at(-1) as number);
};

function Steps({ max }: { max: number }) {
  const [value, setValue] = useState(2);
  const change = (next: number) => {
    changed(next);
    setValue(next);
  };
  return <StepSlider max={max} value={value} onChange={change} />;
}
function Runs({ before }: { before: Run[] | null }) {
  const [value, setValue] = useState(before);
  const change = (next: Run[] | null) => {
    changed(next);
    setValue(next);
  };
  return <StepRunsSlider range={[1, 7]} value={value} onChange={change} />;
}

beforeEach(() => {
  // The events sent here belong to no real pointer that could be captured.
  HTMLElement.prototype.setPointerCapture = () => {};
  vi.clearAllMocks();
});
afterEach(() => unmount());

it('reports each new step of a drag or a key, within its end', () => {
  show(<Steps max={5} />);
  drag(2, 3, 3, 5);
  for (const key of ['ArrowRight', 'ArrowLeft', 'ArrowDown'])
    act(() => void track.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true })));
  // From 2, the drag reports 3 and 5 once each. ArrowRight would lead to 6 and is dropped; the
  // other two keys give 4 and 3.
  expect(changed.mock.calls.flat()).toEqual([3, 5, 4, 3]);
});

it('shows two steps but stays off when there is nothing to choose', () => {
  show(<StepSlider max={0} value={0} onChange={changed} />);
  expect(track.querySelectorAll('.step-tick')).toHaveLength(2);
  drag(0, 1);
  expect(changed).not.toHaveBeenCalled();
});

// Drag by tick index, runs before, runs after. In the second row ticks 4 to 2 are steps 5 to 3;
// they are taken from 2 to 7, which leaves 2 and the run 6 to 7.
it.each<[number[], Run[] | null, Run[] | null]>([
  [[2, 5], [[5, 5]], [[3, 6]]],
  [
    [4, 2],
    [[2, 9]],
    [
      [2, 2],
      [6, 7],
    ],
  ],
  [[0, 3, 1], null, [[1, 2]]],
  [[0, 6], [[1, 7]], null],
])('paints over %s from %j', (steps, before, after) => {
  show(<Runs before={before} />);
  drag(...steps);
  expect(changed).toHaveBeenLastCalledWith(after);
});
