/*
 * Chooses between the built-in math snippets and the user's own list, which is kept as a
 * preference. Stored entries without a string trigger and replacement are dropped on reading, and
 * the converted rules are kept until the preference holds another array.
 */
import { defaultSnippets, type SnippetRule, type StoredSnippet, snippetFromStored } from '@lumivane/core/math';
import { preference } from '../../kit/preferences/index.ts';

const isRule = (rule: unknown): rule is StoredSnippet =>
  typeof rule === 'object' &&
  rule !== null &&
  typeof (rule as StoredSnippet).trigger === 'string' &&
  typeof (rule as StoredSnippet).replacement === 'string';

/** The user's own snippets; null as long as the built-in ones serve. */
export const ownSnippets = preference<StoredSnippet[] | null>('math-snippets', null, (stored) =>
  Array.isArray(stored) ? stored.filter(isRule) : undefined,
);

let loaded: { from: StoredSnippet[] | null; rules: SnippetRule[] } = { from: null, rules: defaultSnippets };

/** The snippets that typing goes by. */
export function activeSnippets(): SnippetRule[] {
  const from = ownSnippets.get();
  // Compared by identity, so a list changed in place would go unnoticed. An empty list is not null
  // and gives no rules, not the built-in ones.
  if (from !== loaded.from)
    loaded = { from, rules: from ? from.map(snippetFromStored).filter((rule) => rule !== null) : defaultSnippets };
  return loaded.rules;
}
