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

/** Takes a deletion back, or does it again. When that fails, it can be tried again. */
async function carryOut(step: DeletionStep, redo: boolean): Promise<void> {
  const [from, to] = redo ? (['redo', 'undo'] as const) : (['undo', 'redo'] as const);
  const at = setDeletions[from].indexOf(step);
  setDeletions[from].splice(at, 1);
  try {
    await step[from]();
  } catch (error) {
    setDeletions[from].splice(at, 0, step);
    throw error;
  }
  setDeletions[to].push({ ...step, order: nextDeletion() });
}

async function run(redo: boolean): Promise<string> {
  const step = setDeletions[redo ? 'redo' : 'undo'].at(-1);
  if (!step) return '';
  await carryOut(step, redo);
  return step.label;
}

/** Brings back what this step has deleted, unless that was done already. */
export async function undoDeletion(step: DeletionStep): Promise<void> {
  if (setDeletions.undo.includes(step)) await carryOut(step, false);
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
