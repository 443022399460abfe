/*
 * Puts `dir="auto"` on the visible lines that hold right-to-left letters and has the editor read
 * the direction of each line separately.
 */
import { type Extension, RangeSetBuilder } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView, ViewPlugin } from '@codemirror/view';
import { RIGHT_TO_LEFT } from '@lumivane/core/text';

/**
 * With `auto` the first strong letter decides, so a marked line that begins with Latin letters
 * still runs to the right.
 */
const byLetters = Decoration.line({ attributes: { dir: 'auto' } });

function directions({ state, visibleRanges }: EditorView): DecorationSet {
  const found = new RangeSetBuilder<Decoration>();
  // Two visible ranges can share a line; starting past the last one handled keeps it from being
  // added twice.
  let next = 0;
  for (const { from, to } of visibleRanges) {
    for (let at = Math.max(from, next); at <= to; at = next) {
      const line = state.doc.lineAt(at);
      if (RIGHT_TO_LEFT.test(line.text)) found.add(line.from, line.from, byLetters);
      next = line.to + 1;
    }
  }
  return found.finish();
}

/** Each line runs the way its own letters do, and so does the cursor in it. */
export const lineDirection: Extension = [
  EditorView.perLineTextDirection.of(true),
  ViewPlugin.define(
    (view) => ({
      lines: directions(view),
      update({ view, docChanged, viewportChanged }) {
        if (docChanged || viewportChanged) this.lines = directions(view);
      },
    }),
    { decorations: ({ lines }) => lines },
  ),
];
