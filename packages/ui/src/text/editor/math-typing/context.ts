import type { EditorState, Text } from '@codemirror/state';
import type { MathContext } from '@lumivane/core/math';
import { findMathContext } from '../../text-fields/index.ts';
import { documentMath, documentText } from '../document-math.ts';

let last: { doc: Text; position: number; found: MathContext | null } | null = null;

/** The formula that holds a position of an editor's text. */
export function mathContextAt({ doc }: EditorState, position: number): MathContext | null {
  if (last?.doc !== doc || last.position !== position) last = { doc, position, found: find(doc, position) };
  return last.found;
}

/** Most positions are far from any dollar sign, which spares reading the whole text again. */
function find(doc: Text, position: number): MathContext | null {
  const { formulas, unpaired } = documentMath(doc);
  const near = formulas.some(({ from, to }) => from <= position && position <= to);
  const possible = near || unpaired || doc.lineAt(position).text.includes('$');
  return possible ? findMathContext(documentText(doc), position) : null;
}
