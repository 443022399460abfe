export { NoteEditor, type NoteEditorProps } from './note-editor.tsx';
