import { letterSnippets } from './letters.ts';
import { relationSnippets } from './relations.ts';
import type { SnippetRule } from './rule.ts';
import { structureSnippets } from './structures.ts';

/** The built-in snippets. Equal ranks keep this order. */
export const defaultSnippets: SnippetRule[] = [...letterSnippets, ...relationSnippets, ...structureSnippets];
