import { scanFormulas } from '../formulas.ts';

/** The text up to a formula that is still open at its end, which would swallow all that follows. */
export function cutOpenMath(text: string): string {
  const { open } = scanFormulas(text);
  return open === undefined ? text : text.slice(0, open).replace(/[ \t]+$/, '');
}
