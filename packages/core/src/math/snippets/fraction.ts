// biome-ignore-all lint/suspicious/noTemplateCurlyInString: snippets mark their places like this
import { withNames } from './names.ts';

const opening: Record<string, string> = { ')': '(', ']': '[', '}': '{' };
/** Escaped brackets, and the blank that only ends a Greek letter's name. */
const notWhatItSeems = new RegExp(withNames('\\\\[()[\\]{}]|\\\\${GREEK} (?=[A-Za-z0-9\\\\])'), 'g');

/** What a slash typed after this text divides, or nothing when no numerator stands there. */
export function findNumerator(before: string): { start: number; numerator: string } | null {
  const copy = before.replace(notWhatItSeems, (found) => `${found.slice(0, -1)}#`);
  let start = copy.length;
  while (start > 0 && !/[\s$([{+\-=]/.test(copy[start - 1]!)) {
    start--;
    if (!Object.hasOwn(opening, copy[start]!)) continue;
    start = matchingOpening(copy, start);
    if (start < 0) return null;
  }
  const numerator = before.slice(start);
  if (!numerator) return null;
  const enclosed = copy[start] === '(' && copy.endsWith(')') && matchingOpening(copy, copy.length - 1) === start;
  return { start, numerator: enclosed ? numerator.slice(1, -1) : numerator };
}

function matchingOpening(text: string, closing: number): number {
  const [close, open] = [text[closing]!, opening[text[closing]!]!];
  let depth = 0;
  for (let at = closing; at >= 0; at--) {
    if (text[at] === close) depth++;
    else if (text[at] === open && --depth === 0) return at;
  }
  return -1;
}
