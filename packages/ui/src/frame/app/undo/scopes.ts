import { create } from 'zustand';

/** An undo history of its own, beside that of the library. */
export interface UndoScope {
  canUndo: () => boolean;
  canRedo: () => boolean;
  /** Undoes one step and gives its label; an empty text when nothing was undone. The next one waits for that. */
  undo: () => string | Promise<string>;
  redo: () => string | Promise<string>;
  /** Of the next step; nothing where that is not known beforehand. */
  label?: (redo: boolean) => string | undefined;
  /** Whether the window's undo and redo belong to this scope alone now. */
  exclusive?: () => boolean;
}

const scopes: UndoScope[] = [];

/** `rev` rises when the undo buttons must ask their scopes again. */
export const useScopes = create<{ rev: number }>()(() => ({ rev: 0 }));

/** Makes the undo buttons evaluate the scopes again. */
export const refreshUndo = (): void => useScopes.setState(({ rev }) => ({ rev: rev + 1 }));

/** Lets the window's undo command reach a history of its own, until the returned function is called. */
export function registerUndoScope(scope: UndoScope): () => void {
  scopes.push(scope);
  refreshUndo();
  return () => {
    const at = scopes.indexOf(scope);
    if (at < 0) return;
    scopes.splice(at, 1);
    refreshUndo();
  };
}

/** The scope that owns the command now. */
export const owningScope = (): UndoScope | undefined => scopes.findLast((scope) => scope.exclusive?.());

/** The scope that the command goes to, or null for the library: the one that owns it, else the latest that can act. */
export const activeScope = (redo: boolean, owner = owningScope()): UndoScope | null =>
  owner ?? scopes.findLast((scope) => (redo ? scope.canRedo() : scope.canUndo())) ?? null;
