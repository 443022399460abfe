import { MATH_SIGN } from './fonts.ts';
import { type FormulaNode, FUNCTION_NAME, nodesToTex } from './tex.ts';

/** Text in which `<xN/>` stands for formula N of `tex`, and `\$` for a dollar sign. */
export interface Markup {
  text: string;
  tex: string[];
}

export const PLACEHOLDER = /<x(\d+)\s*\/>/g;

export const plainText = (nodes: FormulaNode[]): string =>
  nodes
    .map(({ c, acc = [], frac, under = [], lo = [], hi = [] }) => {
      const own = frac ? `${plainText(frac.n)}/${plainText(frac.d)}` : c + acc.join('');
      return own + plainText([...under, ...lo, ...hi]);
    })
    .join('');

const isLetter = (node: FormulaNode | undefined): boolean => Boolean(node && !node.math && /\p{L}/u.test(node.c));

/** A mark after a word, such as a footnote's, is a formula of its own; the word stays text. */
function detachMarks(nodes: FormulaNode[]): FormulaNode[] {
  return nodes.flatMap((node, at) => {
    const { lo, hi, ...bare } = node;
    if (node.math || (!lo && !hi)) return node;
    let from = at;
    while (isLetter(nodes[from - 1])) from--;
    const word = nodes.slice(from, at + 1).reduce((text, { c }) => text + c, '');
    const isOperand = /^[A-Za-z\p{Script=Greek}]$|[\d)\]]$/u.test(word) || FUNCTION_NAME.test(word);
    return isOperand ? node : [bare, { c: '', math: true, lo, hi }];
  });
}

/** A letter for each node: `M` is a formula's, `t` is text, and the others go with a formula that they touch. */
function kindsOf(nodes: FormulaNode[]): string {
  const kinds = nodes.map(({ c, math, lo, hi }): string => {
    if (lo || hi) return 'M';
    if (/[,.;:]/.test(c)) return ',';
    if (/[([]/.test(c)) return '(';
    if (/[)\]]/.test(c)) return ')';
    if (math) return 'M';
    return c === ' ' ? ' ' : /[\d+=<>/|!]/.test(c) || MATH_SIGN.test(c) ? 'n' : 't';
  });
  const words = nodes.map((node) => (isLetter(node) && node.c.length === 1 ? node.c : ' ')).join('');
  for (const { 0: word, index } of words.matchAll(/\S+/g)) {
    const end = index + word.length;
    if (FUNCTION_NAME.test(word)) kinds.fill('n', index, kinds[end - 1] === 'M' ? end - 1 : end);
    // Greek words are text.
    else if (word.length > 2) kinds.fill('t', index, end);
  }
  return kinds.join('');
}

/** Where the formulas lie. Punctuation and brackets that belong to the sentence stay outside. */
function formulaSpans(kinds: string): [from: number, to: number][] {
  const signs = [...kinds];
  let open: number[] = [];
  const endRun = () => {
    for (const at of open) signs[at] = 't';
    open = [];
  };
  signs.forEach((kind, at) => {
    if (kind === 't') endRun();
    else if (kind === '(') open.push(at);
    else if (kind === ')' && open.pop() === undefined) signs[at] = 't';
    else if (kind === ',' && open.length === 0 && /^, (?![M,])/.test(kinds.slice(at, at + 3))) signs[at] = 't';
  });
  endRun();
  return [...signs.join('').matchAll(/[^t ,](?:[^t]*[^t ,])?/g)]
    .filter(([run]) => run.includes('M'))
    .map(({ 0: run, index }) => [index, index + run.length]);
}

/** Writes characters as text with placeholders for their formulas. */
export function writeMarkup(characters: FormulaNode[]): Markup {
  const nodes = detachMarks(characters);
  const prose = (from: number, to?: number) => plainText(nodes.slice(from, to)).replaceAll('$', '\\$');
  const written: Markup = { text: '', tex: [] };
  let done = 0;
  for (const [from, to] of formulaSpans(kindsOf(nodes))) {
    written.text += `${prose(done, from)}<x${written.tex.length}/>`;
    written.tex.push(nodesToTex(nodes.slice(from, to)));
    done = to;
  }
  written.text = (written.text + prose(done)).trim();
  return written;
}
