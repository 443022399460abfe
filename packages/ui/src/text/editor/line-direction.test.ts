/*
 * Checks on real editors in the page how text direction reaches the DOM, as `dir` on whole lines
 * of prose and on single tokens of code.
 */
import { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { expect, it } from 'vitest';
import { codeColors } from './code-colors.ts';
import { codeLanguage } from './code-languages.ts';
import { lineDirection } from './line-direction.ts';

it('lets each line run the way its letters do, also while it is being written', () => {
  const state = EditorState.create({ doc: 'Salt\n- פריט (א).\nسلام.', extensions: lineDirection });
  const view = new EditorView({ state, parent: document.body });
  const directions = () => [...view.contentDOM.querySelectorAll('.cm-line')].map((line) => line.getAttribute('dir'));
  expect(directions()).toEqual([null, 'auto', 'auto']);
  // Both changes count in the old text: 0 to 4 is "Salt", 7 to 11 the Hebrew word. The second line
  // keeps its direction through the one letter left in parentheses.
  view.dispatch({
    changes: [
      { from: 0, to: 4, insert: 'מלח' },
      { from: 7, to: 11 },
    ],
  });
  expect(directions()).toEqual(['auto', 'auto', 'auto']);
  view.destroy();
});

it('keeps strings and comments of code apart from what stands around them', async () => {
  // Without a loaded language there are no tokens to isolate.
  const language = await codeLanguage('js')!.load();
  const doc = 'const salt = "מלח" + "שלום"; // סוף: 5';
  const view = new EditorView({ doc, extensions: [language, codeColors], parent: document.body });
  const apart = [...view.contentDOM.querySelectorAll('[dir="ltr"]')].map((token) => token.textContent);
  expect(apart).toEqual(['"מלח"', '"שלום"', '// סוף: 5']);
  view.destroy();
});
