// How the entries of the lists become patterns.
import { plain } from './look-alikes.ts';
import { either } from './words.ts';

export { either };

export const LETTER = '[\\p{L}\\p{N}\\p{M}]';

export const compile = (pattern: string, flags = 'iu'): RegExp => new RegExp(plain(pattern), flags);
export const bounded = (words: string): string => `(?<!${LETTER})(?:${words})(?!${LETTER})`;
