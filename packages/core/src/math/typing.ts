import { findNumerator } from './snippets/fraction.ts';
import { matchSnippet, type SnippetMatch } from './snippets/match.ts';
import type { SnippetRule } from './snippets/rule.ts';
import { inScript, isPlainTex } from './tex-context.ts';

/** The formula that holds a position. Without its closing delimiter it reaches to the end of the line or the text. */
export interface MathContext {
  block: boolean;
  innerFrom: number;
  innerTo: number;
  outerFrom: number;
  outerTo: number;
  closed: boolean;
}

export interface TypedPlace {
  text: string;
  /** Just after the typed character. */
  position: number;
  math: MathContext | null;
  /** The character before the typed one ends a command that an expansion has just written. */
  afterCommand: boolean;
}

/** How much text before the cursor is looked at. */
const reach = 400;

const textBefore = ({ text, position, math }: Omit<TypedPlace, 'afterCommand'>) =>
  text.slice(Math.max(math ? math.innerFrom : text.lastIndexOf('\n', position - 1) + 1, position - reach), position);

/** What the character just typed before the position turns into, with the text that this replaces. */
export function expandTyped(rules: SnippetRule[], place: TypedPlace): SnippetMatch | null {
  const { text, position, math } = place;
  const before = textBefore(place);
  if (!math) return matchSnippet(rules, before, { math: false, block: false }, true);
  const closed = stepOver(text, position, math);
  if (closed || !canExpand(text, position, math)) return closed;
  return (
    matchSnippet(rules, before, { math: true, block: math.block }, true) ??
    divide(before) ??
    (place.afterCommand ? separate(before) : null)
  );
}

/** What Tab turns the text before the position into. */
export function expandOnTab(
  rules: SnippetRule[],
  text: string,
  position: number,
  math: MathContext,
): SnippetMatch | null {
  if (!canExpand(text, position, math)) return null;
  return matchSnippet(rules, textBefore({ text, position, math }), { math: true, block: math.block }, false);
}

/** Whether an expansion ends in a command, which a letter typed next would lengthen. */
export const endsInCommand = ({ text, stops }: Pick<SnippetMatch, 'text' | 'stops'>): boolean =>
  stops.length === 0 && /\\[A-Za-z]+$/.test(text);

/** Not in words and names, and not in prose that follows a forgotten "$$". */
function canExpand(text: string, position: number, math: MathContext): boolean {
  const before = text.slice(math.innerFrom, position);
  return !isPlainTex(before) && (math.closed || !/\S[ \t\r]*\n[ \t\r]*\n/.test(before));
}

const pairs: Record<string, string> = { ')': '(', ']': '[', '}': '{' };

/** A bracket typed before the same bracket, which an expansion has already closed, only moves past it. */
function stepOver(text: string, position: number, math: MathContext): SnippetMatch | null {
  const typed = text[position - 1]!;
  if (typed === '{' && text.slice(position - 3, position + 1) === '_{{}') return { remove: 1, text: '', stops: [] };
  if (!Object.hasOwn(pairs, typed) || text[position] !== typed) return null;
  const inner = text.slice(math.innerFrom, math.innerTo).replace(/\\[\s\S]/g, '');
  const count = (bracket: string) => inner.split(bracket).length;
  if (text[position - 2] === '\\' || count(typed) <= count(pairs[typed]!)) return null;
  return { remove: 1, text: '', stops: [[{ from: 1, to: 1 }]] };
}

/** A slash puts what stands before it into a fraction. */
function divide(before: string): SnippetMatch | null {
  if (!before.endsWith('/')) return null;
  if (/\\frac\{[\s\S]*\}\{\/$/.test(before)) return { remove: 1, text: '', stops: [] };
  const found = inScript(before) ? null : findNumerator(before.slice(0, -1));
  if (!found) return null;
  const opening = `\\frac{${found.numerator}}{`;
  const places = [opening.length, opening.length + 1].map((at) => [{ from: at, to: at }]);
  return { remove: before.length - found.start, text: `${opening}}`, stops: places };
}

/** Names that the user goes on typing after their beginning has become a command. */
const longerNames = /\\(?:su[bp]sete|(?:sin|cos|tan|cot)h)$/;

function separate(before: string): SnippetMatch | null {
  const letter = before.at(-1)!;
  if (!/[A-Za-z]/.test(letter) || longerNames.test(before)) return null;
  return { remove: 1, text: ` ${letter}`, stops: [] };
}
