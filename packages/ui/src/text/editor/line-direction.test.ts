import { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { expect, it } from 'vitest';
import { lineDirection } from './line-direction.ts';

it('lets each line run the way its letters do, also while it is being written', () => {
  const state = EditorState.create({ doc: 'Salt\n- פריט (א).\nسلام.', extensions: lineDirection });
  const view = new EditorView({ state, parent: document.body });
  const directions = () => [...view.contentDOM.querySelectorAll('.cm-line')].map((line) => line.getAttribute('dir'));
  expect(directions()).toEqual([null, 'auto', 'auto']);
  view.dispatch({
    changes: [
      { from: 0, to: 4, insert: 'מלח' },
      { from: 7, to: 11 },
    ],
  });
  expect(directions()).toEqual(['auto', 'auto', 'auto']);
  view.destroy();
});
