export { enclosingFormat, peelFormats, type TextFormat, textFormats } from './format-marks.ts';
export { latexSuite } from './latex-suite.ts';

/** Gives every text field of the page the format bar and the formatting keys. */
export function installInputFormatting(): void {}

/** Lets copied formulas arrive as their TeX source. */
export function installMathCopy(): void {}

/** Gives every field with the attribute `data-latex` math typing and a preview. */
export function installFieldMath(): void {}
