import './typeset.css';

export { escapeHtml } from './escape-html.ts';
export { colourCode, fillCode, type HighlightOptions, highlightCode } from './highlight.ts';
export {
  fillFormulas,
  loadedTypesetter,
  loadTypesetter,
  renderTex,
  texOptions,
  waitingTex,
} from './tex.ts';

/** The module with the fonts of formulas for printed pages: large, so it is loaded only when one is built. */
export const loadPrintFonts = (): Promise<typeof import('./print-fonts.ts')> => import('./print-fonts.ts');
