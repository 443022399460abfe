import { createContext, useContext, useRef } from 'react';
import type { Scope } from './fields.ts';
import type { StepTarget, Values } from './values.ts';

/**
 * The budget is that of one render. So a component that evaluates fields keeps no state of its own that changes
 * often: it hands the results to one that does.
 */
export interface WidgetScope extends Scope {
  vals: Values;
  init: Values;
  /** The last change came from a dragged slider: what follows it must not lag behind. */
  continuous: boolean;
  set: (changes: Values, continuous?: boolean) => void;
  /** Moves the stepper at or around `path`, else the first one. A step of autoplay is not `saved`. */
  step: (target: StepTarget, path: string, saved?: boolean) => void;
  prompt: (text: string) => void;
}

export const WidgetContext = createContext<WidgetScope | undefined>(undefined);

export const useWidget = (): WidgetScope => useContext(WidgetContext)!;

const DOUBLE_CLICK_MS = 800;

/** Runs an action unless one ran a moment ago, so that a double click acts once. */
export function useSingleClick(): (action: () => void) => void {
  const actedAt = useRef(Number.NEGATIVE_INFINITY);
  return (action) => {
    if (performance.now() - actedAt.current < DOUBLE_CLICK_MS) return;
    actedAt.current = performance.now();
    action();
  };
}
