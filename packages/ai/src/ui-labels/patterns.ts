// How the entries of the lists become patterns.
import { plain } from './look-alikes.ts';
import { either } from './words.ts';

export { either };

export const LETTER = '[\\p{L}\\p{N}\\p{M}]';

/** Not the letters of "\p{L}" and "\S". */
const inLowerCase = (pattern: string): string =>
  pattern.replace(/\\[pP]\{.*?\}|\\.|\p{Lu}/gu, (part) => (part.startsWith('\\') ? part : part.toLowerCase()));

/**
 * For text in lower case: a pattern that ignores case would take several times as long at its first use, which is felt with
 * lists as long as these.
 */
export const compile = (pattern: string, flags = 'u'): RegExp => new RegExp(inLowerCase(plain(pattern)), flags);

export const bounded = (words: string): string => `(?<!${LETTER})(?:${words})(?!${LETTER})`;

/** The same as `either`, where a pattern must take as much as it can: "mute the sound" before "mute". */
export function longest(...lists: string[]): string {
  const lengthOf = (entry: string) => entry.replace(/\(\?<?[!=].*/, '').length;
  return either(
    ...lists.flatMap((list) => list.split(/[,\n]/)).toSorted((one, other) => lengthOf(other) - lengthOf(one)),
  );
}

/** The lists are long, and many who load them never judge a label. */
export function onFirstUse<Value>(make: () => Value): () => Value {
  let made: Value | undefined;
  return () => (made ??= make());
}
