import { expandTyped, type MathContext, type TypedMatch, type TypingMemory } from '@lumivane/core/math';
import { findMathContext, isInCode } from './math-context.ts';
import { activeSnippets } from './snippet-table.ts';

export interface TypedText {
  text: string;
  /** Just after the typed character. */
  position: number;
  memory: TypingMemory | undefined;
  /** How the formula at a position of the text is found. */
  contextAt?: (position: number) => MathContext | null;
}

/** What the character typed before the position turns into, in a formula and outside of one. */
export function expandAt({ text, position, memory, contextAt }: TypedText): {
  match: TypedMatch | null;
  memory: TypingMemory;
} {
  const closing = text[position - 1] === '$' ? closeFormula(text, position) : null;
  if (closing) return { match: closing, memory: {} };
  const math = contextAt ? contextAt(position) : findMathContext(text, position);
  const found = expandTyped(activeSnippets(), { text, position, math, memory });
  return found.match && !math && isInCode(text, position) ? { match: null, memory: {} } : found;
}

/** A dollar sign typed at a formula's end closes it behind the brackets that expansions have put there. */
function closeFormula(text: string, position: number): TypedMatch | null {
  const before = text.slice(0, position - 1) + text.slice(position);
  const math = findMathContext(before, position - 1);
  if (!math || math.block) return null;
  const rest = before.slice(position - 1, math.innerTo);
  const brackets = /^[)\]}]*/.exec(rest)![0];
  if (math.closed ? brackets !== rest.trimEnd() : brackets === '') return null;
  const removeAfter = math.closed ? rest.length + 1 : brackets.length;
  return { remove: 1, removeAfter, text: `${brackets}$`, stops: [] };
}
