import { redo, redoDepth, undo, undoDepth } from '@codemirror/commands';
import type { EditorView } from '@codemirror/view';
import { tx } from '@lumivane/core/i18n';
import { registerUndoScope } from '../../frame/app/index.ts';

const inputText = () => tx('输入文字');

/** While an editor has the focus, the window's undo command is about its text. */
export const shareUndo = (view: EditorView): (() => void) =>
  registerUndoScope({
    exclusive: () => view.hasFocus,
    canUndo: () => view.hasFocus && undoDepth(view.state) > 0,
    canRedo: () => view.hasFocus && redoDepth(view.state) > 0,
    undo: () => (undo(view) ? inputText() : ''),
    redo: () => (redo(view) ? inputText() : ''),
  });
