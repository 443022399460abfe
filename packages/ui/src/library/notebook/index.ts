import './notebook.css';

export { NotebookCellEditor, type NotebookCellEditorProps } from './cell-editor.tsx';
export {
  emptyCell,
  type Notebook,
  type NotebookCell,
  type OutputFile,
  parseNotebook,
  serializeNotebook,
} from './notebook-file.ts';
