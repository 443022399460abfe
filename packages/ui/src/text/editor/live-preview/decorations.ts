import { ensureSyntaxTree, syntaxTree } from '@codemirror/language';
import { type EditorState, RangeSet } from '@codemirror/state';
import type { Decoration, DecorationSet } from '@codemirror/view';
import type { Tree } from '@lezer/common';
import type { Formula } from '../../markdown/index.ts';
import { documentMath } from '../document-math.ts';
import { constructs, table } from './constructs.ts';
import { MathWidget } from './formula-widget.ts';
import { PieceList } from './pieces.ts';
import { PropsWidget } from './props-widget.ts';

/** How long a text may hold up the page to be parsed. What is far below the lines in sight follows in the background. */
const patience = 25;
const atOnce = 50_000;

const parsed = (state: EditorState, to: number): Tree => ensureSyntaxTree(state, to, patience) ?? syntaxTree(state);

const showFormulas = (list: PieceList, formulas: Formula[]) => {
  for (const { from, to, tex, display } of formulas) {
    list.style(from, to, 'cm-tex');
    list.swap(from, to, new MathWidget(tex, display));
  }
};

const spansLines = ({ source }: Formula) => source.includes('\n');

/** What fills lines of its own: properties, tables and formulas over several lines. */
export function buildBlocks(state: EditorState, focused: boolean): DecorationSet {
  const list = new PieceList(state);
  const { start, formulas } = documentMath(state.doc);
  if (start > 0) list.swap(0, start, new PropsWidget(state.sliceDoc(0, start)));
  showFormulas(list, formulas.filter(spansLines));
  parsed(state, Math.min(state.doc.length, atOnce)).iterate({
    from: start,
    enter(node) {
      if (node.name === 'Table' && node.from >= start) table(list, node);
      return node.name === 'Document';
    },
  });
  return shown(list, focused);
}

/** What is drawn within the lines of a range, as far as it is in sight. */
export function buildLines(state: EditorState, focused: boolean, from: number, to: number): DecorationSet {
  const list = new PieceList(state);
  const { start, formulas } = documentMath(state.doc);
  const near = formulas.filter((formula) => formula.from < to && formula.to > from);
  showFormulas(
    list,
    near.filter((formula) => !spansLines(formula)),
  );
  parsed(state, to).iterate({
    from: Math.max(from, start),
    to,
    enter(node) {
      // What looks like a mark inside a formula is part of the formula. A paragraph may begin with one, though.
      const isInside = ({ from, to }: Formula) =>
        from < node.from ? node.from < to : from === node.from && node.to <= to;
      if (near.some(isInside)) return false;
      if (node.from < start && node.name !== 'Document') return false;
      return constructs[node.name]?.(list, node) !== false;
    },
  });
  return shown(list, focused);
}

/** Everything rendered but the constructs that the cursor touches. */
function shown({ state, pieces, always }: PieceList, focused: boolean): DecorationSet {
  const { ranges } = state.selection;
  const touched = (from: number, to: number) =>
    focused && !state.readOnly && ranges.some((range) => range.from <= to && range.to >= from);
  const chosen = pieces.flatMap(({ from, to, rendered, source }) => (touched(from, to) ? source : rendered));
  return RangeSet.of([...always, ...chosen] as ReturnType<Decoration['range']>[], true);
}
