import type { Command, EditorView } from '@codemirror/view';
import { expandOnTab, inAlignment, type MathContext, mathTokenEnd } from '@lumivane/core/math';
import { activeSnippets, latexSuite } from '../../text-fields/index.ts';
import { documentText } from '../document-math.ts';
import { mathContextAt } from './context.ts';
import { insertSnippet, nextTabstop } from './tabstops.ts';

/** The formula at a single, empty cursor, while math typing is on. */
function formulaAtCursor({ state }: EditorView): { math: MathContext; head: number } | null {
  const { ranges, main } = state.selection;
  const math = latexSuite.get() && ranges.length === 1 && main.empty ? mathContextAt(state, main.head) : null;
  return math && { math, head: main.head };
}

/** Goes to the next place to fill, expands what stands before the cursor, starts the next cell or leaves a bracket. */
export const mathTab: Command = (view) => {
  const { state } = view;
  if (state.readOnly || !latexSuite.get()) return false;
  const next = nextTabstop(state);
  if (next) {
    view.dispatch(next);
    return true;
  }
  const place = formulaAtCursor(view);
  if (!place) return false;
  const { math, head } = place;
  const found = expandOnTab(activeSnippets(), documentText(state.doc), head, math);
  if (found) return insertSnippet(view, head - found.remove, head, found);
  if (inAlignment(state.sliceDoc(math.innerFrom, head))) {
    view.dispatch({ ...state.replaceSelection(' & '), userEvent: 'input', scrollIntoView: true });
    return true;
  }
  const bracket = mathTokenEnd(state.sliceDoc(head, math.innerTo));
  const target = bracket === null ? math.outerTo : head + bracket;
  if (target === head) return false;
  view.dispatch({ selection: { anchor: target }, scrollIntoView: true });
  return true;
};

/** In a matrix or aligned formula: begins a new row, or jumps to the end of the next line. */
export const alignBreak =
  (jump: boolean): Command =>
  (view) => {
    const { state } = view;
    const place = formulaAtCursor(view);
    if (state.readOnly || !place || !inAlignment(state.sliceDoc(place.math.innerFrom, place.head))) return false;
    const line = state.doc.lineAt(place.head);
    if (jump) {
      if (line.number === state.doc.lines) return false;
      view.dispatch({ selection: { anchor: state.doc.line(line.number + 1).to }, scrollIntoView: true });
      return true;
    }
    const indent = /^[ \t]*/.exec(line.text)![0];
    view.dispatch({ ...state.replaceSelection(` \\\\\n${indent}`), userEvent: 'input', scrollIntoView: true });
    return true;
  };
