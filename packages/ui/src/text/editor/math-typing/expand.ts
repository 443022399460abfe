/*
 * Expands snippets in response to typing, by two routes. After typed input, an update listener
 * looks for a trigger that ends at the cursor; before input, a handler catches a single character
 * typed over a selection in a formula and wraps the selection. The first route hands a memory from
 * one keystroke to the next, kept per editor view.
 */
import { EditorView, type ViewUpdate } from '@codemirror/view';
import { type TypingMemory, wrapWithSnippet } from '@lumivane/core/math';
import { activeSnippets, expandAt, latexSuite } from '../../text-fields/index.ts';
import { documentMath, documentText } from '../document-math.ts';
import { mathContextAt } from './context.ts';
import { insertSnippet, isExpansion } from './tabstops.ts';

const memories = new WeakMap<EditorView, TypingMemory>();

/** Expands the snippet that ends at the cursor. Runs after text input, never while an input method composes. */
export function autoExpandSnippet(view: EditorView): boolean {
  const { state } = view;
  const { ranges, main } = state.selection;
  if (!latexSuite.get() || view.composing || state.readOnly || ranges.length !== 1 || !main.empty) return false;
  const position = main.head;
  if (position <= documentMath(state.doc).start) return false;
  const { match, memory } = expandAt({
    text: documentText(state.doc),
    position,
    memory: memories.get(view),
    contextAt: (at) => mathContextAt(state, at),
  });
  // With the cursor at 10, `remove` 3 and `removeAfter` 1, the range 7–11 is replaced.
  if (match) insertSnippet(view, position - match.remove, position + (match.removeAfter ?? 0), match);
  memories.set(view, memory);
  return match !== null;
}

function afterInput({ view, transactions, docChanged, selectionSet }: ViewUpdate): void {
  // An expansion is dispatched as `input.type` too; without the annotation check it would count as
  // typing and set off another attempt.
  if ((!docChanged && !selectionSet) || transactions.some((transaction) => transaction.annotation(isExpansion))) return;
  // A paste, a deletion or a cursor move breaks the run of typing, so the memory is dropped.
  if (transactions.some((transaction) => transaction.isUserEvent('input.type'))) autoExpandSnippet(view);
  else memories.delete(view);
}

/** Lets triggers expand while typing, and signs typed over a selection wrap it. */
export const expandWhileTyping = [
  EditorView.updateListener.of(afterInput),
  EditorView.domEventHandlers({
    // The delay lets the editor finish its own handling first, since expansion is refused while
    // `view.composing` holds.
    compositionend: (_event, view) => void setTimeout(() => autoExpandSnippet(view)),
  }),
  EditorView.inputHandler.of((view, from, to, text) => {
    const { state } = view;
    if (from === to || text.length !== 1 || view.composing || !latexSuite.get()) return false;
    const math = state.selection.ranges.length === 1 ? mathContextAt(state, from) : null;
    // A selection that reaches past the formula's end is not wrapped.
    if (!math || to > math.innerTo) return false;
    const context = { math: true, block: math.block };
    const found = wrapWithSnippet(activeSnippets(), text, state.sliceDoc(from, to), context);
    // Returning true keeps the editor from inserting the typed character itself.
    return found !== null && insertSnippet(view, from, to, found);
  }),
];
