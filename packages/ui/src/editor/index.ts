/*
 * Gathers the public parts of the Markdown editor, and on import registers how to find an editor
 * from a DOM element.
 */
import { EditorView } from '@codemirror/view';
import { registerEditorFinder } from '../text-fields/index.ts';
import './editor.css';

// Runs as a side effect of importing this module, so the text fields can reach a CodeMirror view
// without importing the editor.
registerEditorFinder((element) => EditorView.findFromDOM(element));

export { codeColors } from './code-colors.ts';
export { codeLanguage } from './code-languages.ts';
export { livePreview, type NotePlace } from './live-preview/index.ts';
export { markdownEditing } from './markdown-editing.ts';
export { alignBreak, insertSnippet, mathContextAt, mathTab, mathTyping } from './math-typing/index.ts';
export { NoteEditor, type NoteEditorProps } from './note-editor.tsx';
export { findEnclosingMark, peelMarks, toggleMark } from './toggle-mark.ts';
export { type EditorViewOptions, useEditorView } from './use-editor-view.ts';
