/*
 * Holds one controller for the whole module; setting it returns its release.
 */
import type { ArrangeController } from './controller.ts';

let current: ArrangeController | null = null;

/** The controller of the arrangement that shows. */
export const arrangeController = (): ArrangeController | null => current;

export function setArrangeController(controller: ArrangeController): () => void {
  current = controller;
  return () => {
    // A late release must not clear a controller that was set since.
    if (current === controller) current = null;
  };
}
