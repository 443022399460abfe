import './editor.css';

export { codeColors } from './code-colors.ts';
export { codeLanguage } from './code-languages.ts';
export { editingFor } from './file-editing.ts';
export type { NotePlace } from './live-preview/index.ts';
export { markdownEditing } from './markdown-editing.ts';
export { NoteEditor } from './note-editor.tsx';
export { useEditorView } from './use-editor-view.ts';
