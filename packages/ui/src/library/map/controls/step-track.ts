import { type PointerEvent, useRef } from 'react';

/** The track's ends lie so far inside the slider. */
export const INSET = 10;

/** Steps at even distances over a slider's width. */
export function stepTrack(from: number, to: number, width: number) {
  const steps = Math.max(1, to - from);
  const distance = (width - 2 * INSET) / steps;
  return {
    xOf: (step: number): number => INSET + (step - from) * distance,
    stepAt: (x: number): number => Math.min(to, Math.max(from, from + Math.round((x - INSET) / distance))),
  };
}

type PointerHandler = (event: PointerEvent<HTMLElement>) => void;

/** The handlers that follow a press with the main button, from its first step until it is let go. */
export function useStepDrag(onStep: (event: PointerEvent<HTMLElement>, first: boolean) => void, onEnd?: () => void) {
  const pressed = useRef(false);
  const end = () => {
    if (pressed.current) onEnd?.();
    pressed.current = false;
  };
  return {
    onPointerDown(event) {
      event.stopPropagation();
      if (event.button !== 0) return;
      event.currentTarget.setPointerCapture(event.pointerId);
      pressed.current = true;
      onStep(event, true);
    },
    onPointerMove(event) {
      if (pressed.current) onStep(event, false);
    },
    onPointerUp: end,
    onPointerCancel: end,
    onLostPointerCapture: end,
  } satisfies Record<string, PointerHandler>;
}

/** Where the pointer is on a slider, however large the page draws it. */
export function xIn({ currentTarget, clientX }: PointerEvent<HTMLElement>): number {
  const { left, width } = currentTarget.getBoundingClientRect();
  return (clientX - left) / (width / currentTarget.offsetWidth || 1);
}
