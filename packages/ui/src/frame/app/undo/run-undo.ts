import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../app-store.ts';
import { cleanErrorText } from '../error-text.ts';
import { saveUndoable } from '../unsaved.ts';
import { askConflict } from './conflict.ts';
import { activeScope, refreshUndo, type UndoScope } from './scopes.ts';

/** Undoes the library's next step, after asking when that would overwrite what another window changed. */
async function undoLibrary(redo: boolean): Promise<string> {
  await saveUndoable();
  const { vault, patch } = useAppStore.getState();
  if (!vault || !(redo ? vault.canRedo : vault.canUndo)) return '';
  const names = vault.undoConflicts(redo);
  if (names.length > 0) {
    const next = () => (redo ? vault.redoStack : vault.undoStack).at(-1);
    const asked = next();
    const label = asked?.label ?? '';
    const answer = await askConflict((undoConflict) => patch({ undoConflict }), { redo, label, names });
    // The library may have moved on while the question stood.
    if (answer === 'cancel' || next() !== asked) return '';
    if (answer === 'skip') {
      vault.skipStep(redo);
      return '';
    }
  }
  const step = await (redo ? vault.redo() : vault.undo());
  return step?.label ?? '';
}

function undoIn(scope: UndoScope, redo: boolean): string {
  if (redo) return scope.canRedo() ? scope.redo() : '';
  return scope.canUndo() ? scope.undo() : '';
}

let running = false;

/**
 * The window's one undo and redo command. From the keyboard it also says what it did, for there the button's tooltip
 * is not in sight.
 */
export async function runUndo(redo: boolean, fromKeyboard = false): Promise<void> {
  if (running) return;
  running = true;
  const { showToast } = useAppStore.getState();
  try {
    const scope = activeScope(redo);
    const label = scope ? undoIn(scope, redo) : await undoLibrary(redo);
    if (fromKeyboard && label) showToast(redo ? tx('重做了：{label}', { label }) : tx('撤销了：{label}', { label }));
  } catch (error) {
    showToast(cleanErrorText(error));
  } finally {
    running = false;
    refreshUndo();
  }
}
