import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../app-store.ts';
import { cleanErrorText } from '../error-text.ts';
import { saveUndoable } from '../unsaved.ts';
import { askConflict } from './conflict.ts';
import { activeScope, owningScope, refreshUndo, type UndoScope } from './scopes.ts';

interface Press {
  redo: boolean;
  fromKeyboard: boolean;
  /** The editor that had the focus. */
  owner: UndoScope | undefined;
}

/**
 * Undoes the library's next step, after asking when that would overwrite what another window changed. Null when the
 * user wants nothing undone.
 */
async function undoLibrary(redo: boolean): Promise<string | null> {
  const { vault, patch } = useAppStore.getState();
  if (!vault || !(redo ? vault.canRedo : vault.canUndo)) return '';
  const names = vault.undoConflicts(redo);
  if (names.length > 0) {
    const next = () => (redo ? vault.redoStack : vault.undoStack).at(-1);
    const asked = next();
    const label = asked?.label ?? '';
    const answer = await askConflict((undoConflict) => patch({ undoConflict }), { redo, label, names });
    // The library may have moved on while the question stood.
    if (answer === 'cancel' || next() !== asked) return null;
    if (answer === 'skip') {
      vault.skipStep(redo);
      return '';
    }
  }
  const step = await (redo ? vault.redo() : vault.undo());
  return step?.label ?? '';
}

function undoIn(scope: UndoScope, redo: boolean): string | Promise<string> {
  if (redo) return scope.canRedo() ? scope.redo() : '';
  return scope.canUndo() ? scope.undo() : '';
}

/** False when the presses after this one no longer mean what they did. */
async function carryOut({ redo, fromKeyboard, owner }: Press): Promise<boolean> {
  const { showToast } = useAppStore.getState();
  try {
    // What is still being written is the first to be taken back.
    if (!owner) await saveUndoable().then(() => useAppStore.getState().vault?.settled());
    const scope = activeScope(redo, owner);
    const label = await (scope ? undoIn(scope, redo) : undoLibrary(redo));
    if (fromKeyboard && label) showToast(redo ? tx('重做了：{label}', { label }) : tx('撤销了：{label}', { label }));
    return label !== null;
  } catch (error) {
    showToast(cleanErrorText(error));
    return false;
  } finally {
    refreshUndo();
  }
}

const presses: Press[] = [];
let running: Promise<void> | undefined;

async function carryOutAll(): Promise<void> {
  for (let press = presses[0]; press; press = presses[0]) {
    if (await carryOut(press)) presses.shift();
    else presses.length = 0;
  }
  running = undefined;
}

/** Whether a step is being undone or done again. */
export const isUndoing = (): boolean => running !== undefined;

/**
 * The window's one undo and redo command. Each call counts, however quickly they come. From the keyboard it also says
 * what it did, for there the button's tooltip is not in sight.
 */
export function runUndo(redo: boolean, fromKeyboard = false): Promise<void> {
  // Whoever is asked about a step can't mean the next one yet.
  if (useAppStore.getState().undoConflict) return Promise.resolve();
  presses.push({ redo, fromKeyboard, owner: owningScope() });
  running ??= carryOutAll();
  return running;
}
