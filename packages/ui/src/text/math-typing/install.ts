import { installFieldMath, installInputFormatting, installMathCopy } from '../text-fields/index.ts';

/** Gives the page's text fields formatting and formulas, and copied formulas their source. */
export function installTyping(): void {
  installInputFormatting();
  installFieldMath();
  installMathCopy();
}
