/*
 * Runs OutsideText against a real editor view, with its follow method called from an update
 * listener so that typed texts are noted before they are received back.
 */
import { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { OutsideText } from './outside-text.ts';

test('a late echo of typed text undoes nothing, a change from elsewhere keeps the cursor', () => {
  const known = new OutsideText();
  const follow = EditorView.updateListener.of((update) => void known.follow(update));
  const state = EditorState.create({ doc: 'one two', selection: { anchor: 7 }, extensions: follow });
  const view = new EditorView({ state });
  for (const typed of ['!', '?'])
    view.dispatch({ changes: { from: view.state.doc.length, insert: typed }, selection: { anchor: 8 } });
  // Matches the first noted text, so the later "?" survives.
  known.receive(view, 'one two!');
  expect(view.state.doc.toString()).toBe('one two!?');
  known.receive(view, 'zero one two!?');
  expect(view.state.doc.toString()).toBe('zero one two!?');
  // The cursor stood at 8, and "zero " put five characters before it.
  expect(view.state.selection.main.head).toBe(13);
  // The outside change emptied the noted texts, so this one now counts as new.
  known.receive(view, 'one two!');
  expect(view.state.doc.toString()).toBe('one two!');
  view.destroy();
});
