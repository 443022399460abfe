import type { MathContext } from '@lumivane/core/math';
import { codeRanges, findFormulas } from '../markdown/index.ts';

const withLetter = (text: string, position: number) => `${text.slice(0, position)}x${text.slice(position)}`;

/** Whether a letter typed at this position would stand in code. */
export const isInCode = (text: string, position: number): boolean =>
  codeRanges(withLetter(text, position)).some(({ from, to }) => from <= position && position < to);

const dollars = /\\[\s\S]|\$\$?/g;

/**
 * The formula in which a letter typed at this position would stand, by the same rules as in reading. Only dollar
 * delimiters count, and one that nothing closes yet counts too, unless it stands before a price.
 */
export function findMathContext(text: string, position: number): MathContext | null {
  if (!text.includes('$')) return null;
  const typed = withLetter(text, position);
  const back = (at: number) => (at > position ? at - 1 : at);
  const formulas = findFormulas(typed);
  const formula = formulas.find(({ from, to }) => from < position && position < to);
  if (formula) {
    const delimiter = /^\$\$?/.exec(formula.source)?.[0].length;
    if (!delimiter || position < formula.from + delimiter || position >= formula.to - delimiter) return null;
    return {
      block: formula.display,
      innerFrom: formula.from + delimiter,
      innerTo: back(formula.to - delimiter),
      outerFrom: formula.from,
      outerTo: back(formula.to),
      closed: true,
    };
  }
  const taken = [...formulas, ...codeRanges(typed)].sort((a, b) => a.from - b.from);
  if (taken.some(({ from, to }) => from <= position && position < to)) return null;
  return openFormula(text, position, taken);
}

/** The formula that begins before the position and is closed by nothing. */
function openFormula(text: string, position: number, taken: { from: number; to: number }[]): MathContext | null {
  const lineStart = text.lastIndexOf('\n', position - 1) + 1;
  let display: number | null = null;
  let inline: number | null = null;
  let at = 0;
  for (const { from, to } of [...taken, { from: position, to: position }]) {
    if (from > position) continue;
    for (const { 0: sign, index } of text.slice(at, from).matchAll(dollars)) {
      const found = at + index;
      if (sign === '$$') display = display === null ? found : null;
      else if (sign === '$' && found >= lineStart)
        inline = inline === null && /[^\s\d]/.test(text[found + 1] ?? '') ? found : null;
    }
    at = Math.max(at, to);
  }
  if (display !== null) return unclosed(true, display, 2, text.length);
  if (inline === null) return null;
  const lineEnd = text.indexOf('\n', position);
  return unclosed(false, inline, 1, lineEnd < 0 ? text.length : lineEnd);
}

const unclosed = (block: boolean, outerFrom: number, delimiter: number, end: number): MathContext => ({
  block,
  innerFrom: outerFrom + delimiter,
  innerTo: end,
  outerFrom,
  outerTo: end,
  closed: false,
});
