/*
 * Draws the undo and redo buttons and works out for each where a press would go: to an editor's
 * own history or to the library. The state and tooltip come from that target at render time, while
 * runUndo chooses again when the step is carried out.
 */
import { tx } from '@lumivane/core/i18n';
import { Redo2, Undo2 } from 'lucide-react';
import type { MouseEvent } from 'react';
import { IconButton } from '../../../kit/controls/index.ts';
import { ownBindings, withKeys } from '../../../kit/shortcuts/index.ts';
import { useAppStore } from '../app-store.ts';
import { runUndo } from './run-undo.ts';
import { activeScope, useScopes } from './scopes.ts';

// The editor that the command is meant for keeps the focus.
const keepFocus = (event: MouseEvent) => event.preventDefault();

export function UndoButtons() {
  // This value and the next two are dropped: the calls only cause a new render, since canUndo,
  // canRedo and the labels are plain reads that announce no change.
  useAppStore((app) => app.rev);
  ownBindings.use();
  useScopes((scopes) => scopes.rev);
  const vault = useAppStore((app) => app.vault);
  // The directions are looked up separately and may differ: a scope that can undo but not redo
  // takes the first button, while redo falls to another scope or the library. An exclusive scope
  // gets both.
  const [undoScope, redoScope] = [activeScope(false), activeScope(true)];
  const canUndo = undoScope ? undoScope.canUndo() : vault?.canUndo;
  const canRedo = redoScope ? redoScope.canRedo() : vault?.canRedo;
  // A scope that gives no label gets the plain tooltip, never the library's label.
  const label = undoScope ? undoScope.label?.(false) : vault?.lastChange?.label;
  const redoLabel = redoScope ? redoScope.label?.(true) : vault?.redoStack.at(-1)?.label;
  return (
    <>
      <IconButton
        className="tb-undo"
        label={withKeys(label ? tx('撤销：{label}（⌘Z）', { label }) : tx('撤销（⌘Z）'), 'undo')}
        disabled={!canUndo}
        onPointerDown={keepFocus}
        onMouseDown={keepFocus}
        onClick={() => void runUndo(false)}
      >
        <Undo2 size={16} aria-hidden />
      </IconButton>
      <IconButton
        className="tb-redo"
        label={withKeys(redoLabel ? tx('重做：{label}（⇧⌘Z）', { label: redoLabel }) : tx('重做（⇧⌘Z）'), 'redo')}
        disabled={!canRedo}
        onPointerDown={keepFocus}
        onMouseDown={keepFocus}
        onClick={() => void runUndo(true)}
      >
        <Redo2 size={16} aria-hidden />
      </IconButton>
    </>
  );
}
