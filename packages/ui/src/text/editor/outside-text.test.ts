/*
 * Checks how OutsideText joins typed text with texts given by an owner, using real editor views.
 * An update listener passes updates to `follow` and keeps what must be reported, while `receive`
 * hands texts back as the owner would. The first test is one running story whose steps depend on
 * the state left by those before; the second holds back outside changes during a composition.
 */
import { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { expect, test, vi } from 'vitest';
import { OutsideText } from './outside-text.ts';

test('late echoes undo nothing, and changes from elsewhere join what was typed', () => {
  const outside = new OutsideText('one two');
  const reported: string[] = [];
  const follow = EditorView.updateListener.of((update) => {
    if (outside.follow(update)) reported.push(update.state.doc.toString());
  });
  const state = EditorState.create({ doc: 'one two', selection: { anchor: 7 }, extensions: follow });
  const view = new EditorView({ state });
  const text = () => view.state.doc.toString();
  for (const typed of ['!', '?'])
    view.dispatch({ changes: { from: text().length, insert: typed }, selection: { anchor: text().length + 1 } });

  // This matches the first of two reports, so the editor is left alone and only the question mark
  // remains unconfirmed.
  outside.receive(view, 'one two!');
  expect(text()).toBe('one two!?');

  // The owner changed the text without knowing of the question mark, and learns of the joined text.
  outside.receive(view, 'zero one two!');
  expect(text()).toBe('zero one two!?');
  // The cursor stood at 9, after the question mark, and the five characters of "zero " push it to
  // 14.
  expect(view.state.selection.main.head).toBe(14);
  expect(reported.at(-1)).toBe('zero one two!?');
  outside.receive(view, 'zero one two!?');

  // Now that both agree, an earlier text is a change like any other.
  outside.receive(view, 'one two!');
  expect(text()).toBe('one two!');
  // Two typed characters and one joined text were reported. The last replacement had nothing typed
  // on top, so the owner need not hear of it.
  expect(reported).toHaveLength(3);

  // Changes on both sides leave the cursor between them.
  view.dispatch({ selection: { anchor: 4 } });
  outside.receive(view, 'A one two! Z');
  // Two characters arrive before the cursor at 4, and " Z" arrives behind it.
  expect(view.state.selection.main.head).toBe(6);
  view.destroy();
});

test.each(['a computer', 'Android'])('what others write while a word is composed on %s stays', async (system) => {
  const outside = new OutsideText('two');
  let owned = 'two';
  const follow = EditorView.updateListener.of((update) => {
    owned = outside.follow(update)?.toString() ?? owned;
  });
  const view = new EditorView({ state: EditorState.create({ doc: owned, extensions: follow }) });
  const text = () => view.state.doc.toString();
  const give = (given: string) => {
    owned = given;
    outside.receive(view, given);
  };
  // `receive` listens on `editContext` where there is one and on `contentDOM` otherwise, so each
  // system covers one branch.
  const editContext = system === 'Android' ? new EventTarget() : null;
  Object.assign(view.contentDOM, { editContext });
  let composing = true;
  // Replaces the view's own getter, so the test decides when composition ends.
  Object.defineProperty(view, 'composing', { get: () => composing });

  for (const [before, letter] of [
    ['one ', 'x'],
    ['zero ', 'y'],
  ] as const) {
    // In the first round the owner has "one two" while the editor still shows "two". Typing x
    // makes that "twox", but the report already includes the outside text: "one twox".
    give(before + owned);
    view.dispatch({ changes: { from: text().length, insert: letter } });
    give(owned);
  }
  expect([text(), owned]).toEqual(['twoxy', 'zero one twoxy']);
  composing = false;
  (editContext ?? view.contentDOM).dispatchEvent(new Event('compositionend'));
  // Catching up runs in a timeout after the event, so the result has to be waited for.
  await vi.waitFor(() => expect(text()).toBe(owned));
  expect(owned).toBe('zero one twoxy');
  view.destroy();
});
