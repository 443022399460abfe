import { ensureSyntaxTree, syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import type { Tree } from '@lezer/common';

/** The syntax of a text up to a position, for commands that must know it; drawing can't wait that long. */
export const parsedUpTo = (state: EditorState, to: number): Tree =>
  ensureSyntaxTree(state, to, 500) ?? syntaxTree(state);
