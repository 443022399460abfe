export { repairJsonEscapes } from './json-escapes.ts';
export { findNumerator } from './snippets/fraction.ts';
export {
  matchSnippet,
  type SnippetContext,
  type SnippetMatch,
  wrapWithSnippet,
} from './snippets/match.ts';
export type { SnippetFunction, SnippetRule } from './snippets/rule.ts';
export { type StoredSnippet, snippetFromStored, snippetToStored } from './snippets/stored.ts';
export { defaultSnippets } from './snippets/table.ts';
export { type Expansion, parseTabstops, type TextRange } from './snippets/tabstops.ts';
export { mathTokenEnd } from './snippets/token-end.ts';
export { type CjkSpacing, spaceCjk } from './space-cjk.ts';
export { inAlignment } from './tex-context.ts';
export {
  expandOnTab,
  expandTyped,
  type MathContext,
  type TypedMatch,
  type TypedPlace,
  type TypingMemory,
} from './typing.ts';
export { unicodeMathToLatex } from './unicode-to-tex.ts';
export { wrapMathRuns } from './wrap-math.ts';
