import type { UndoStep, Vault } from '@lumivane/core/library';

/** Whether this window has deleted the card itself, or taken back that it made it. */
export function isDeletedHere({ undoStack, redoStack }: Vault, key: string): boolean {
  const isHere = (steps: readonly UndoStep[], side: 'before' | 'after') =>
    steps.some(({ patches }) => patches.some((patch) => patch.key === key && patch[side] === null));
  return isHere(undoStack, 'after') || isHere(redoStack, 'before');
}
