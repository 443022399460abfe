import { useEffect } from 'react';
import { registerUndoScope, useAppStore } from '../../../frame/app/index.ts';
import { latestSourceDeletion, nextDeletion } from '../../sources/index.ts';
import { type DeletionStep, setDeletions } from '../set-deletions.ts';

function isShelfShown(): boolean {
  const { mode, screen } = useAppStore.getState();
  return mode === 'reading' && screen === 'library';
}

function can(redo: boolean): boolean {
  const step = setDeletions[redo ? 'redo' : 'undo'].at(-1);
  return step !== undefined && isShelfShown() && step.order > latestSourceDeletion(redo);
}

async function run(redo: boolean): Promise<string> {
  const [from, to] = redo ? (['redo', 'undo'] as const) : (['undo', 'redo'] as const);
  const step = setDeletions[from].pop();
  if (!step) return '';
  await step[from]();
  setDeletions[to].push({ ...step, order: nextDeletion() });
  return step.label;
}

/** Brings back what this step has deleted, unless that was done already. */
export async function undoDeletion(step: DeletionStep): Promise<void> {
  const at = setDeletions.undo.indexOf(step);
  if (at < 0) return;
  setDeletions.undo.splice(at, 1);
  await step.undo();
  setDeletions.redo.push({ ...step, order: nextDeletion() });
}

/** `offerSetDeleteUndo` for as long as a component shows. */
export const useSetDeleteUndo = (): void => useEffect(offerSetDeleteUndo, []);

/**
 * Lets the window's undo and redo bring deleted sets back, and delete them again. Gives the function that ends this;
 * the deletions are kept.
 */
export const offerSetDeleteUndo = (): (() => void) =>
  registerUndoScope({
    canUndo: () => can(false),
    canRedo: () => can(true),
    undo: () => run(false),
    redo: () => run(true),
    label: (redo) => setDeletions[redo ? 'redo' : 'undo'].at(-1)?.label,
  });
