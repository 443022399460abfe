import './source-editing.css';

export { EditorFrame } from './EditorFrame.tsx';
export { EditedSource, type SourceFormat } from './edited-source.ts';
export { showHtml } from './show-html.ts';
export { useEditing } from './use-editing.ts';
