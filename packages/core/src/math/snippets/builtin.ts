// biome-ignore-all lint/suspicious/noTemplateCurlyInString: snippets mark their places like this
import { withNames } from './names.ts';
import type { SnippetFunction } from './rule.ts';

const takesIndex = new RegExp(`^${withNames('(?:${GREEK}|hbar|ell|nabla|log|partial|imath|jmath)')}$`);

/** "x2" becomes x with the subscript 2. Commands that take arguments keep their digit, so that `\frac12` can be typed. */
export const subscriptDigit: SnippetFunction = ([, backslash, letters, digit]) =>
  backslash && !takesIndex.test(letters!) ? false : `${backslash}${letters}_{${digit}}`;

/** "iden3" becomes the 3 × 3 identity matrix. */
export const identityMatrix: SnippetFunction = ([, digit]) => {
  const size = Number(digit);
  if (size === 0) return false;
  const row = (one: number) => Array.from({ length: size }, (_, column) => (column === one ? 1 : 0)).join(' & ');
  return `\\begin{pmatrix} ${Array.from({ length: size }, (_, one) => row(one)).join(' \\\\ ')} \\end{pmatrix}`;
};

/** Inline formulas know no `align` environment; the rule for "align" itself has what stands in for it. */
export const inlineEnvironment: SnippetFunction = ([, name]) =>
  name === 'align' ? false : `\\begin{${name}}$0\\end{${name}}`;

export const builtinReplacements: Record<string, SnippetFunction> = {
  subscript: subscriptDigit,
  identity: identityMatrix,
  inlineEnvironment,
};
