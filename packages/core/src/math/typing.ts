import { findNumerator } from './snippets/fraction.ts';
import { matchSnippet, type SnippetMatch } from './snippets/match.ts';
import type { SnippetRule } from './snippets/rule.ts';
import { isPlainTex } from './tex-context.ts';

/** The formula that holds a position. Without its closing delimiter it reaches to the end of the line or the text. */
export interface MathContext {
  block: boolean;
  innerFrom: number;
  innerTo: number;
  outerFrom: number;
  outerTo: number;
  closed: boolean;
}

/** What typing remembers from one character to the next. */
export interface TypingMemory {
  /** Where an expansion has just ended in a command, which a letter would lengthen. */
  command?: number;
  /** Where the brace of a subscript was opened for the user, who may not know of it. */
  subscript?: number;
}

export interface TypedPlace {
  text: string;
  /** Just after the typed character. */
  position: number;
  math: MathContext | null;
  memory?: TypingMemory;
}

export interface TypedMatch extends SnippetMatch {
  /** How many characters after the cursor the text replaces, too. */
  removeAfter?: number;
}

/** How much text before the cursor is looked at. */
const reach = 400;

const textBefore = ({ text, position, math }: TypedPlace) =>
  text.slice(Math.max(math ? math.innerFrom : text.lastIndexOf('\n', position - 1) + 1, position - reach), position);

/** What the character just typed before the position turns into, with the text that this replaces. */
export function expandTyped(
  rules: SnippetRule[],
  place: TypedPlace,
): { match: TypedMatch | null; memory: TypingMemory } {
  const { text, position, math, memory = {} } = place;
  const before = textBefore(place);
  if (!math) return { match: matchSnippet(rules, before, { math: false, block: false }, true), memory: {} };
  const left = leaveSubscript(place) ?? leaveBraces(place);
  if (left || !canExpand(text, position, math)) return { match: left, memory: {} };
  const match =
    matchSnippet(rules, before, { math: true, block: math.block }, true) ??
    (memory.command === position - 1 ? separate(before) : null);
  const fraction = match?.text.startsWith('\\frac{}{}') ? divide(before) : null;
  return { match: fraction ?? match, memory: remember(place, match) };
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

/** Not in words and names, and not in prose that follows a forgotten "$$". */
function canExpand(text: string, position: number, math: MathContext): boolean {
  const before = text.slice(math.innerFrom, position);
  return !isPlainTex(before) && (math.closed || !/\S[ \t\r]*\n[ \t\r]*\n/.test(before));
}

function remember({ position, memory }: TypedPlace, match: SnippetMatch | null): TypingMemory {
  if (!match) return { subscript: memory?.subscript };
  const from = position - match.remove;
  if (match.text === '_{}') return { subscript: from + 2 };
  const endsInCommand = match.stops.length === 0 && /\\[A-Za-z]+$/.test(match.text);
  return { subscript: memory?.subscript, ...(endsInCommand && { command: from + match.text.length }) };
}

const pairs: Record<string, string> = { ')': '(', ']': '[', '}': '{' };

/** Whether the bracket typed before the position repeats one at `next` that an expansion has already put there. */
function isRepeated({ text, position, math }: TypedPlace, next: number): boolean {
  const typed = text[position - 1]!;
  if (!math || !Object.hasOwn(pairs, typed) || text[next] !== typed || text[position - 2] === '\\') return false;
  const inner = text.slice(math.innerFrom, math.innerTo).replace(/\\[\s\S]/g, '');
  const count = (bracket: string) => inner.split(bracket).length;
  return count(typed) > count(pairs[typed]!);
}

/** A bracket typed before the same bracket only moves past it. */
function leaveBraces(place: TypedPlace): TypedMatch | null {
  const { text, position } = place;
  if (text.slice(position - 3, position + 1) === '_{{}') return { remove: 1, text: '', stops: [] };
  if (!isRepeated(place, position)) return null;
  return { remove: 1, removeAfter: 1, text: text[position - 1]!, stops: [] };
}

const takesRange = /\\(?:sum|prod|coprod|o?i{0,3}nt|lim\w*|max|min|sup|inf|big[a-z]+)\s*_\{$/;

/**
 * Whoever writes "x_1 + y" as in plain TeX means only the 1 to be the subscript. Letters may go on, as in "x_n+1", until
 * a blank or another sign ends them.
 */
function leaveSubscript(place: TypedPlace): TypedMatch | null {
  const { text, position, memory } = place;
  const start = memory?.subscript;
  if (start === undefined || text[position] !== '}') return null;
  const typed = text[position - 1]!;
  const content = text.slice(start, position - 1);
  const [, index, mark] = /^(\\?[A-Za-z]+|\d+)([,;.]?)$/.exec(content) ?? [];
  if (!index) return null;
  const ends = takesRange.test(text.slice(0, start)) ? /\^/ : /\d/.test(index) ? /[^\w\\{},;.]/ : /[\s^=)\]|&<>/]/;
  const repeated = isRepeated(place, position + 1);
  if (!repeated && !ends.test(typed)) return null;
  const removeAfter = repeated ? 2 : 1;
  return { remove: content.length + 1, removeAfter, text: `${index}}${mark}${typed}`, stops: [] };
}

/** Two slashes put what stands directly before them into the fraction. */
function divide(before: string): SnippetMatch | null {
  const found = findNumerator(before.slice(0, -2));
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
