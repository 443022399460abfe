import { tx } from '@lumivane/core/i18n';
import { subjectOf } from '@lumivane/core/library';
import { useAppStore } from '../app-store.ts';
import { cleanErrorText } from '../error-text.ts';
import { saveUndoable } from '../saving/unsaved.ts';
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
async function undoLibrary(redo: boolean): Promise<string | { unseen: string } | null> {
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
  if (!step) return '';
  const subject = subjectOf(vault, step);
  const { mode, screen, set } = useAppStore.getState();
  if (!subject || (mode === 'reading' && screen === 'set' && set === subject.set)) return step.label;
  const place = vault.sets.get(subject.set)?.meta.name || subject.set;
  return { unseen: tx('{label}：{name}（{place}）', { label: step.label, name: subject.name, place }) };
}

function undoIn(scope: UndoScope, redo: boolean): string | Promise<string> {
  if (redo) return scope.canRedo() ? scope.redo() : '';
  return scope.canUndo() ? scope.undo() : '';
}

/** False when the presses after this one no longer mean what they did. */
async function carryOut({ redo, fromKeyboard, owner }: Press): Promise<boolean> {
  const { showToast, patch } = useAppStore.getState();
  try {
    // What is still being written is the first to be taken back.
    if (!owner) await saveUndoable().then(() => useAppStore.getState().vault?.settled());
    const scope = activeScope(redo, owner);
    const done = await (scope ? undoIn(scope, redo) : undoLibrary(redo));
    if (done === null) return false;
    const label = typeof done === 'string' ? fromKeyboard && done : done.unseen;
    if (label) showToast(redo ? tx('重做了：{label}', { label }) : tx('撤销了：{label}', { label }));
    // What it offers may be undone by now.
    else if (useAppStore.getState().toast?.undo) patch({ toast: null });
    return true;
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
 * The window's one undo and redo command. Each call counts, however quickly they come. From the keyboard, where the
 * button's tooltip is not in sight, it also says what it did, and otherwise when that can't be seen.
 */
export function runUndo(redo: boolean, fromKeyboard = false): Promise<void> {
  // Whoever is asked about a step can't mean the next one yet.
  if (useAppStore.getState().undoConflict) return Promise.resolve();
  presses.push({ redo, fromKeyboard, owner: owningScope() });
  running ??= carryOutAll();
  return running;
}

/** Takes back what a notice tells of, behind whatever is being undone already. */
export async function undoFromToast(undo: () => Promise<unknown>): Promise<void> {
  const { patch, showToast } = useAppStore.getState();
  patch({ toast: null });
  await running;
  await undo().catch((error) => showToast(cleanErrorText(error), undo));
  refreshUndo();
}
