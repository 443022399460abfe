import { refreshUndo } from '../../frame/app/index.ts';

/** A set's deletion, or its return. */
export interface DeletionStep {
  label: string;
  /** Places it among the deletions of sources, which have a history of their own. */
  order: number;
  undo: () => Promise<void>;
  redo: () => Promise<void>;
}

/** Deleted sets that can come back, and those that came back; the latest last. They live as long as the window. */
export const setDeletions: { undo: DeletionStep[]; redo: DeletionStep[] } = { undo: [], redo: [] };

export function dropSetDeletions(): void {
  setDeletions.undo = [];
  setDeletions.redo = [];
  refreshUndo();
}
