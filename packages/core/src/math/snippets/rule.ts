export interface SnippetRule {
  /** A text, or a pattern that must match at the end of what stands before the cursor. */
  trigger: string | RegExp;
  /** The text to put in, or a function of the match; `false` leaves it to the next rule. */
  replacement: string | SnippetFunction;
  /**
   * `m` any formula, `M` display formulas, `n` inline formulas, `t` outside formulas; `A` while typing, `v` over a
   * selection, neither on Tab; `r` the trigger text is a pattern; `w` only at the start of a word.
   */
  options: string;
  priority?: number;
  description?: string;
  /** The name of a built-in replacement function. */
  builtin?: string;
}

/** Receives the matched text followed by its groups. */
export type SnippetFunction = (match: string[]) => string | false;

interface Details {
  priority?: number;
  builtin?: string;
  /** Asked for when it is read, since the interface's language is not known while modules load. */
  description?: () => string;
}

/** A row of the built-in table. */
export function rule(
  options: string,
  trigger: SnippetRule['trigger'],
  replacement: SnippetRule['replacement'],
  { description, ...details }: Details = {},
): SnippetRule {
  const made: SnippetRule = { trigger, replacement, options, ...details };
  if (description) Object.defineProperty(made, 'description', { get: description, enumerable: true });
  return made;
}
