import { ensureSyntaxTree, syntaxTree } from '@codemirror/language';
import { type EditorState, RangeSet, type Text } from '@codemirror/state';
import type { Decoration, DecorationSet } from '@codemirror/view';
import type { Tree } from '@lezer/common';
import { findFormulas } from '../../markdown/index.ts';
import { constructs } from './constructs.ts';
import { MathWidget } from './formula-widget.ts';
import { PieceList } from './pieces.ts';
import { PropsWidget } from './props-widget.ts';

const frontMatter = /^---[ \t]*\n(?:[^\n]*\n)*?---[ \t]*(?=\n|$)/;

function collect(state: EditorState, tree: Tree): PieceList {
  const list = new PieceList(state);
  const text = state.doc.toString();
  const head = frontMatter.exec(text)?.[0];
  if (head) list.swap(0, head.length, new PropsWidget(head));

  const formulas = findFormulas(text).filter(({ from }) => from >= (head?.length ?? 0));
  for (const { from, to, tex, display } of formulas) {
    list.style(from, to, 'cm-tex');
    list.swap(from, to, new MathWidget(tex, display));
  }

  let next = 0;
  tree.iterate({
    from: head?.length ?? 0,
    enter(node) {
      // What looks like a mark inside a formula is part of the formula.
      while (next < formulas.length && formulas[next]!.to <= node.from) next++;
      const formula = formulas[next];
      if (formula && formula.from <= node.from && node.to > node.from && node.from < formula.to) return false;
      if (head && node.from < head.length && node.name !== 'Document') return false;
      return constructs[node.name]?.(list, node) !== false;
    },
  });
  return list;
}

interface Collected {
  doc: Text;
  tree: Tree;
  list: PieceList;
}

let last: Collected[] = [];

/** How long a text may hold up the page to be read to its end; the rest follows in the background. */
const patience = 40;

/** Moving the cursor changes which constructs show their source, but not where they are. */
function piecesOf(state: EditorState): PieceList {
  const tree = ensureSyntaxTree(state, state.doc.length, patience) ?? syntaxTree(state);
  const known = last.find((each) => each.doc === state.doc && each.tree === tree);
  if (known) return known.list;
  const list = collect(state, tree);
  last = [{ doc: state.doc, tree, list }, ...last.slice(0, 3)];
  return list;
}

/** What is shown in place of the text: everything rendered but the constructs that the cursor touches. */
export function buildDecorations(state: EditorState, focused: boolean): DecorationSet {
  const { pieces, always } = piecesOf(state);
  const { ranges } = state.selection;
  const touched = (from: number, to: number) =>
    focused && !state.readOnly && ranges.some((range) => range.from <= to && range.to >= from);
  const shown = pieces.flatMap(({ from, to, rendered, source }) => (touched(from, to) ? source : rendered));
  return RangeSet.of([...always, ...shown] as ReturnType<Decoration['range']>[], true);
}
