import type { EditorState } from '@codemirror/state';
import { EditorView, type ViewUpdate } from '@codemirror/view';
import { expandTyped, wrapWithSnippet } from '@lumivane/core/math';
import { activeSnippets, isInCode, latexSuite } from '../../text-fields/index.ts';
import { documentMath } from '../document-math.ts';
import { mathContextAt } from './context.ts';
import { insertSnippet, isExpansion } from './tabstops.ts';

/** Where an expansion has just left a command, per editor. */
const commandEnds = new WeakMap<EditorView, number>();

/** Code and the properties at the head of a document are no text in which a formula could begin. */
const isPlain = ({ doc }: EditorState, text: string, position: number) =>
  position < documentMath(doc).start || isInCode(text, position);

/** Expands the snippet that ends at the cursor. Runs after text input, never while an input method composes. */
export function autoExpandSnippet(view: EditorView): boolean {
  const { state } = view;
  const { ranges, main } = state.selection;
  if (!latexSuite.get() || view.composing || state.readOnly || ranges.length !== 1 || !main.empty) return false;
  const text = state.doc.toString();
  const position = main.head;
  const math = mathContextAt(state, position);
  const afterCommand = commandEnds.get(view) === position - 1;
  const found = expandTyped(activeSnippets(), { text, position, math, afterCommand });
  if (!found || (!math && isPlain(state, text, position))) return false;
  return insertSnippet(view, position - found.remove, position, found);
}

function afterInput({ view, transactions, docChanged, selectionSet }: ViewUpdate): void {
  if (!docChanged && !selectionSet) return;
  const expansion = transactions.at(-1)?.annotation(isExpansion);
  if (!expansion && transactions.some((transaction) => transaction.isUserEvent('input.type'))) autoExpandSnippet(view);
  else if (expansion?.endsInCommand) commandEnds.set(view, view.state.selection.main.head);
  else commandEnds.delete(view);
}

/** Lets triggers expand while typing, and signs typed over a selection wrap it. */
export const expandWhileTyping = [
  EditorView.updateListener.of(afterInput),
  EditorView.domEventHandlers({
    compositionend: (_event, view) => void setTimeout(() => autoExpandSnippet(view)),
  }),
  EditorView.inputHandler.of((view, from, to, text) => {
    const { state } = view;
    if (from === to || text.length !== 1 || view.composing || !latexSuite.get()) return false;
    const math = state.selection.ranges.length === 1 ? mathContextAt(state, from) : null;
    if (!math || to > math.innerTo) return false;
    const context = { math: true, block: math.block };
    const found = wrapWithSnippet(activeSnippets(), text, state.sliceDoc(from, to), context);
    return found !== null && insertSnippet(view, from, to, found);
  }),
];
