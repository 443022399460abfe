import type { PianoRollController } from './controller.ts';

let shown: PianoRollController | null = null;

/** The roll that is mounted, for keys, undo and the clipboard. */
export const rollController = (): PianoRollController | null => shown;

export function setRollController(controller: PianoRollController): () => void {
  shown = controller;
  return () => {
    if (shown === controller) shown = null;
  };
}
