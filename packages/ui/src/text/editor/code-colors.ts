/*
 * Colours code by its syntax tags and keeps right-to-left tokens from reordering what stands
 * around them. One style serves both: the highlighter takes its classes, and the plugin walks the
 * tree with it to find the tokens to isolate. A kind of token without a class here therefore gets
 * neither colour nor isolation.
 */
import { HighlightStyle, syntaxHighlighting, syntaxTree } from '@codemirror/language';
import { type Extension, Prec, RangeSetBuilder } from '@codemirror/state';
import { Decoration, type DecorationSet, Direction, EditorView, ViewPlugin } from '@codemirror/view';
import { highlightTree, tags } from '@lezer/highlight';
import { RIGHT_TO_LEFT } from '@lumivane/core/text';

const style = HighlightStyle.define([
  { tag: [tags.keyword, tags.operatorKeyword, tags.modifier], class: 'tok-keyword' },
  { tag: [tags.string, tags.special(tags.string), tags.regexp], class: 'tok-string' },
  { tag: [tags.number, tags.bool, tags.null, tags.atom], class: 'tok-number' },
  { tag: [tags.comment, tags.docComment], class: 'tok-comment' },
  { tag: [tags.function(tags.variableName), tags.definition(tags.variableName)], class: 'tok-name' },
  { tag: [tags.typeName, tags.className, tags.tagName], class: 'tok-type' },
  // Marks of markdown look like text until the live preview knows what they are.
  { tag: tags.processingInstruction, class: 'tok-mark' },
  { tag: [tags.meta, tags.annotation], class: 'tok-meta' },
]);

/**
 * The attribute tells the browser, and `bidiIsolate` tells the editor's own reckoning of text
 * order; the two have to agree.
 */
const isolated = Decoration.mark({ attributes: { dir: 'ltr' }, bidiIsolate: Direction.LTR });

function leftwardTokens({ state, visibleRanges }: EditorView): DecorationSet {
  const found = new RangeSetBuilder<Decoration>();
  for (const range of visibleRanges) {
    // One test of the whole range spares the walk through the tree where no such letters stand.
    if (!RIGHT_TO_LEFT.test(state.sliceDoc(range.from, range.to))) continue;
    const add = (from: number, to: number) => {
      if (RIGHT_TO_LEFT.test(state.sliceDoc(from, to))) found.add(from, to, isolated);
    };
    highlightTree(syntaxTree(state), style, add, range.from, range.to);
  }
  return found.finish();
}

/** Strings and comments that run to the left take nothing of the code around them along. */
const codeOrder = ViewPlugin.define(
  (view) => ({
    tokens: leftwardTokens(view),
    update({ view, startState, state, docChanged, viewportChanged }) {
      // Parsing can go on after the last edit, so a new tree counts as a change even when the text
      // is the same.
      if (docChanged || viewportChanged || syntaxTree(startState) !== syntaxTree(state))
        this.tokens = leftwardTokens(view);
    },
  }),
  {
    provide(plugin) {
      const tokens = (view: EditorView) => view.plugin(plugin)?.tokens ?? Decoration.none;
      // The same set is drawn and used for cursor movement.
      return [EditorView.decorations.of(tokens), Prec.lowest(EditorView.bidiIsolatedRanges.of(tokens))];
    },
  },
);

/** Colours for code. Markdown itself is styled by what the live preview finds. */
export const codeColors: Extension = [syntaxHighlighting(style), codeOrder];
