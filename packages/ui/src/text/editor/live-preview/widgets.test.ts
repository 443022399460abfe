/*
 * Checks the live preview by the DOM that it draws and the text that it changes. `open` mounts an
 * editor with the markdown language and the preview into the shared `view`, which is destroyed
 * after each test. The editors are never focused, so constructs appear rendered wherever the
 * cursor is. Only the last test calls `readProperties` directly, without an editor.
 */
import { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { afterEach, expect, test } from 'vitest';
import { markdownLanguage } from '../markdown-language.ts';
import { livePreview } from './index.ts';
import { readProperties } from './props-widget.ts';

let view: EditorView;

function open(doc: string): void {
  view = new EditorView({
    parent: document.body,
    state: EditorState.create({ doc, extensions: [markdownLanguage(), livePreview()] }),
  });
}

// Before it measures, which this test environment can't do.
afterEach(() => view?.destroy());

test('a click ticks a task, another takes the tick away, and the cursor stays', () => {
  open('text\n\n- [ ] task');
  // The box is looked up for each click, since a changed tick makes an unequal widget and with it
  // a new element.
  const click = () => view.dom.querySelector('.cm-task')!.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  click();
  expect(view.state.doc.toString()).toBe('text\n\n- [x] task');
  click();
  expect(view.state.doc.toString()).toBe('text\n\n- [ ] task');
  // The change comes from the box alone and leaves the selection at the start of the text.
  expect(view.state.selection.main.head).toBe(0);
});

test('marks are hidden, and what they mean shows', () => {
  // One line holds a formula, bold, struck text, a wiki link, a link and an escaped star, so that
  // their hidden marks are tested side by side.
  open('a\n# Title\n$x$ **bold** ~~old~~ [[Name|label]] [link](https://example.org) \\*\n> [!done]\n> text');
  const line = (index: number) => view.dom.querySelectorAll('.cm-line')[index]!;
  expect([1, 2, 3, 4].map((index) => line(index).textContent)).toEqual([
    'Title',
    'x bold old label link *',
    '完成',
    'text',
  ]);
  expect(line(1).classList).toContain('cm-h1');
  expect(line(2).querySelector('.cm-strong')?.textContent).toBe('bold');
  expect(line(2).querySelector<HTMLElement>('.cm-wikilink')?.dataset.target).toBe('Name');
  // The callout is written as `done` but carries the kind `success`, under a translated title.
  expect(line(3).querySelector<HTMLElement>('.cm-callout-badge')?.dataset.callout).toBe('success');
});

test('equals signs highlight, also within a word, unless they compare', () => {
  open('a\n==all of it== un==believ==able, but f(a==b, c==d)');
  const marked = Array.from(view.dom.querySelectorAll('.cm-highlight'), ({ textContent }) => textContent);
  expect(marked).toEqual(['all of it', 'believ']);
  // The comparison must keep its equals signs as well as go unmarked.
  expect(view.dom.textContent).toContain('f(a==b, c==d)');
});

test('a picture that is only named shows in the place of its mark', () => {
  // The first name has a picture's ending and is replaced; the second has none and stays as text.
  open('text\n\n![[a b.png|An owl]] ![[Owls]]');
  expect(Array.from(view.dom.querySelectorAll<HTMLImageElement>('.cm-img'), ({ alt }) => alt)).toEqual(['An owl']);
  expect(view.dom.querySelectorAll('.cm-line')[2]?.textContent).toBe(' ![[Owls]]');
});

test('only properties are taken for such, not a text between two rules', () => {
  open('---\nwords: of\n\nmore\n\n---\n\nend');
  expect(view.dom.querySelector('.cm-md-props')).toBeNull();
  expect(view.dom.textContent).toContain('more');
});

test('properties show readable values', () => {
  // Each line is a case of its own: a second colon in the value, escaped quotes in the key, an
  // object in a list, a list in an object, broken JSON, and an indented line that must vanish.
  const head = [
    '---',
    'title: 讲义: one',
    '"the \\"key\\"": "text"',
    'tags: ["a", {"b": 1}]',
    'source: {"page": 3, "parts": [1, 2]}',
    'broken: [a, b',
    ' no property',
    '---',
  ];
  expect(readProperties(head.join('\n')).map(({ key, value }) => `${key}=${value}`)).toEqual([
    'title=讲义: one',
    'the "key"=text',
    'tags=a, {"b":1}',
    'source=page: 3 · parts: 1, 2',
    'broken=[a, b',
  ]);
});
