import './typeset.css';

export { escapeHtml } from './escape-html.ts';
export { type HighlightOptions, highlightCode } from './highlight.ts';
export { loadedTypesetter, loadTypesetter, renderTex, texOptions } from './tex.ts';
