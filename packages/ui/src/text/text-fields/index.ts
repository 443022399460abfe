import './text-fields.css';

export { mathErrorHint } from './error-hints.ts';
export { expandAt } from './expand-at.ts';
export { installFieldMath } from './field-math.ts';
export { installInputFormatting } from './format-bar.ts';
export { enclosingFormat, peelFormats, type TextFormat, textFormats } from './format-marks.ts';
export { latexSuite } from './latex-suite.ts';
export { renderMathLenient } from './lenient.ts';
export { findMathContext } from './math-context.ts';
export { installMathCopy } from './math-copy.ts';
export { MathInput } from './math-input.tsx';
export { showMathPreview } from './math-preview.ts';
export { activeSnippets, ownSnippets } from './snippet-table.ts';
export { formulaMarkers, registerEditorFinder, wrapSelection } from './wrap-selection.ts';
