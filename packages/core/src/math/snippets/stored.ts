/*
 * Turns snippet rules into plain data that survives JSON, and back. Going out, a pattern becomes
 * its source and a function an empty text, so only a built-in name can restore the function.
 * Coming back, that name is looked up in the shared table, and the separate settings are joined
 * into the option letters that matching reads. Unusable rules come back as null, which callers
 * have to filter out.
 */
import { builtinReplacements } from './builtin.ts';
import { withNames } from './names.ts';
import type { SnippetRule } from './rule.ts';

/** A rule as a table of the user's own keeps it. */
export interface StoredSnippet {
  trigger: string;
  /** Empty for a built-in function. */
  replacement: string;
  where: 'math' | 'block' | 'inline' | 'text';
  expand: 'auto' | 'visual' | 'tab';
  regex: boolean;
  word?: true;
  priority?: number;
  description?: string;
  builtin?: string;
  /** A rule that is switched off. */
  off?: boolean;
}

const contexts = { math: 'm', block: 'M', inline: 'n', text: 't' } as const;

/**
 * A priority of 0 is left out, which changes nothing because ranking counts a missing one as 0.
 */
export function snippetToStored(rule: SnippetRule): StoredSnippet {
  const { trigger, replacement, options, priority, description, builtin } = rule;
  const has = (letter: string) => options.includes(letter);
  return {
    trigger: typeof trigger === 'string' ? trigger : trigger.source,
    replacement: typeof replacement === 'string' ? replacement : '',
    where: has('m') ? 'math' : has('M') ? 'block' : has('n') ? 'inline' : 'text',
    expand: has('v') ? 'visual' : has('A') ? 'auto' : 'tab',
    regex: typeof trigger !== 'string' || has('r'),
    ...(has('w') && { word: true }),
    ...(priority && { priority }),
    ...(description && { description }),
    ...(builtin && { builtin }),
  };
}

/** The rule, or nothing when it is off, has no trigger or a pattern that can't be read. */
export function snippetFromStored(stored: StoredSnippet): SnippetRule | null {
  const { trigger, replacement, where, expand, regex, word, priority, description, builtin, off } = stored;
  if (off || !trigger) return null;
  const pattern = regex ? readPattern(trigger) : null;
  if (regex && !pattern) return null;
  // Tests own properties only, so a name such as `constructor` isn't found on the prototype.
  const known = builtin !== undefined && Object.hasOwn(builtinReplacements, builtin) ? builtin : undefined;
  return {
    trigger: pattern ?? trigger,
    replacement: known ? builtinReplacements[known]! : replacement,
    options: `${contexts[where] ?? 'm'}${{ auto: 'A', visual: 'v', tab: '' }[expand] ?? ''}${regex ? 'r' : ''}${word ? 'w' : ''}`,
    ...(priority && { priority }),
    ...(description && { description }),
    ...(known && { builtin: known }),
  };
}

/**
 * Tries the pattern with its names written out but returns it unexpanded: ranking expands them
 * itself, and a rule stored again keeps its `${GREEK}`.
 */
function readPattern(source: string): RegExp | null {
  try {
    new RegExp(withNames(source));
    return new RegExp(source);
  } catch {
    return null;
  }
}
