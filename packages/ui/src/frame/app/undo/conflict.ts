import type { ConflictAnswer, UndoConflict } from '../app-state.ts';

let waiting: ((answer: ConflictAnswer) => void) | null = null;

/** Shows the question and waits for its answer. A question that is still open counts as cancelled. */
export function askConflict(show: (conflict: UndoConflict) => void, conflict: UndoConflict): Promise<ConflictAnswer> {
  waiting?.('cancel');
  return new Promise((resolve) => {
    waiting = resolve;
    show(conflict);
  });
}

export function answerConflict(answer: ConflictAnswer): void {
  waiting?.(answer);
  waiting = null;
}
