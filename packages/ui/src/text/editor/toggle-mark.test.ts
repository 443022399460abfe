/*
 * Runs `toggleMark` on small texts in a real editor and compares the resulting text and selection.
 * The Markdown language is loaded because the command consults the syntax tree to pass over tables
 * and code blocks when a selection spans lines.
 */
import { EditorSelection, EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { textFormats } from '../text-fields/index.ts';
import { markdownLanguage } from './markdown-language.ts';
import { toggleMark } from './toggle-mark.ts';

/** Toggles a mark; "‹" and "›" enclose what is selected, before and after. */
function toggled(marked: string, id: string): string {
  const ranges: { from: number; to: number }[] = [];
  let doc = '';
  // The capturing group keeps the signs as parts of their own. "a ‹word›" gives the text "a word"
  // and the range 2–6.
  for (const part of marked.split(/([‹›])/)) {
    if (part === '‹') ranges.push({ from: doc.length, to: doc.length });
    else if (part === '›') ranges.at(-1)!.to = doc.length;
    else doc += part;
  }
  const selection = EditorSelection.create(ranges.map(({ from, to }) => EditorSelection.range(from, to)));
  const view = new EditorView({
    state: EditorState.create({
      doc,
      selection,
      extensions: [EditorState.allowMultipleSelections.of(true), markdownLanguage()],
    }),
  });
  toggleMark(view, textFormats.find((format) => format.id === id)!);
  // The main range is enough, since the command leaves a single selection from the first marked
  // words to the last.
  const { from, to } = view.state.selection.main;
  const text = view.state.doc.toString();
  view.destroy();
  return `${text.slice(0, from)}‹${text.slice(from, to)}›${text.slice(to)}`;
}

// With mixed selections only unmarked words gain marks: "one" is bold already, so just "two"
// changes. In `***word***`, removing bold leaves one asterisk on each side and removing italic
// leaves two.
test.each([
  ['bold', 'a ‹word›', 'a **‹word›**'],
  ['bold', 'a ‹**word**›', 'a ‹word›'],
  ['bold', '***‹word›***', '*‹word›*'],
  ['italic', '***‹word›***', '**‹word›**'],
  ['bold', '**==‹word›==**', '==‹word›=='],
  ['underline', '‹ two words ›', ' <u>‹two words›</u> '],
  ['bold', '**‹one›** ‹two›', '**‹one** **two›**'],
  [
    'bold',
    '‹one\n\n$$\nx\n$$\n\n| a |\n|---|\n\n```\nb\n```\n\ntwo›',
    '**‹one**\n\n$$\nx\n$$\n\n| a |\n|---|\n\n```\nb\n```\n\n**two›**',
  ],
  ['strike', '‹- one\n> two\n\n# three›', '- ~~‹one~~\n> ~~two~~\n\n# ~~three›~~'],
])('%s turns %j into %j', (id, before, after) => {
  expect(toggled(before, id)).toBe(after);
});
