/*
 * Puts together the extensions for editing markdown notes: language, preview, typing aids, history
 * and keys. In the key list at the end the order counts: a binding further up runs first, and the
 * default ones get a key only when those before them decline it.
 */
import { defaultKeymap, history, historyKeymap, indentLess, indentMore } from '@codemirror/commands';
import { indentUnit } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import { type Command, drawSelection, dropCursor, EditorView, type KeyBinding, keymap } from '@codemirror/view';
import { formulaMarkers, wrapSelection } from '../text-fields/index.ts';
import { blockKeys } from './block-keys.ts';
import { codeColors } from './code-colors.ts';
import { followLinks } from './follow-links.ts';
import { lineDirection } from './line-direction.ts';
import { livePreview, type NotePlace } from './live-preview/index.ts';
import { markdownLanguage } from './markdown-language.ts';
import { mathTyping } from './math-typing/index.ts';
import { markKeys } from './toggle-mark.ts';

/**
 * Quote marks may come before the bullet or number: `> 12. item` matches, `-item` doesn't, for
 * want of a space.
 */
const listLine = /^[ \t>]*(?:[-*+]|\d{1,9}[.)])(?:[ \t]|$)/;

/** Tab moves list items and selected lines; elsewhere it leaves the editor, as in any other field. */
const inLists =
  (command: Command): Command =>
  (view) => {
    const { doc, selection } = view.state;
    const line = doc.lineAt(selection.main.from);
    // False passes the key on, so Tab can move the focus. A selection counts once it reaches past
    // the end of its first line.
    return (listLine.test(line.text) || selection.main.to > line.to) && command(view);
  };

/**
 * The keys are given for Linux and Windows only, so other platforms get no binding from here.
 */
const formulaKeys = Object.entries(formulaMarkers).map(([letter, marker]): KeyBinding => {
  const key = `Ctrl-${letter}`;
  return { linux: key, win: key, run: (view) => wrapSelection(view.contentDOM, marker) };
});

/** Everything that makes a code editor an editor for markdown notes. */
export const markdownEditing = (place?: NotePlace): Extension => [
  mathTyping,
  markdownLanguage(),
  blockKeys,
  codeColors,
  livePreview(place),
  followLinks,
  history(),
  drawSelection(),
  dropCursor(),
  indentUnit.of('    '),
  EditorView.lineWrapping,
  lineDirection,
  keymap.of([
    ...markKeys,
    ...formulaKeys,
    { key: 'Tab', run: inLists(indentMore), shift: inLists(indentLess) },
    ...historyKeymap,
    ...defaultKeymap,
  ]),
];
