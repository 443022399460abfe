/*
 * Finds the formula around a position, remembering only the latest answer, null included.
 */
import type { EditorState, Text } from '@codemirror/state';
import type { MathContext } from '@lumivane/core/math';
import { findMathContext } from '../../text-fields/index.ts';

let last: { doc: Text; position: number; found: MathContext | null } | null = null;

/** The formula that holds a position of an editor's text. */
export function mathContextAt(state: EditorState, position: number): MathContext | null {
  // Documents are immutable, so the same object means the same text and spares another scan.
  if (last?.doc !== state.doc || last.position !== position)
    last = { doc: state.doc, position, found: findMathContext(state.doc.toString(), position) };
  return last.found;
}
