import { EditorState, type Extension, Prec } from '@codemirror/state';
import { keymap } from '@codemirror/view';
import { alignBreak, mathTab } from './commands.ts';
import { expandWhileTyping } from './expand.ts';
import { mathPreview } from './preview.ts';
import { tabstopField } from './tabstops.ts';

/** Snippets, places to fill, matrix keys and a preview for formulas in an editor. */
export const mathTyping: Extension = [
  EditorState.allowMultipleSelections.of(true),
  tabstopField,
  expandWhileTyping,
  mathPreview,
  Prec.high(
    keymap.of([
      { key: 'Tab', run: mathTab },
      { key: 'Enter', run: alignBreak(false) },
      { key: 'Shift-Enter', run: alignBreak(true) },
    ]),
  ),
];
