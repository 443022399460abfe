/*
 * Drives the snippet expansion as an editor would and compares the text and the cursor that
 * result. A small simulator feeds one character at a time to `expandTyped`, applies the returned
 * match and passes the returned memory on to the next key. Most tests go through it with the
 * built-in snippets, so they depend on the whole rule set and its order. The tests for an unclosed
 * formula and for Tab call the functions directly instead, because they need a single step on a
 * given text.
 */
import { expect, test } from 'vitest';
import {
  defaultSnippets,
  expandOnTab,
  expandTyped,
  type MathContext,
  type SnippetRule,
  type TypingMemory,
} from './index.ts';

/**
 * The whole text is the formula: with no delimiters, the inner and outer ranges are the same.
 */
const formula = (text: string, block: boolean): MathContext => ({
  block,
  innerFrom: 0,
  innerTo: text.length,
  outerFrom: 0,
  outerTo: text.length,
  closed: true,
});

/** Types the keys one by one, as an editor does, and shows the cursor as "¦". */
function typeKeys(keys: string, { block = false, math = true, start = '¦' } = {}): string {
  let position = start.indexOf('¦');
  let text = start.replace('¦', '');
  let memory: TypingMemory = {};
  for (const key of keys) {
    // Both slices use the position before the key; the increment then leaves it just after the
    // typed character, as `expandTyped` expects.
    text = text.slice(0, position) + key + text.slice(position++);
    const typed = expandTyped(defaultSnippets, { text, position, math: math ? formula(text, block) : null, memory });
    // Taken over even without a match, since an opened subscript has to be remembered until a
    // later key ends it.
    memory = typed.memory;
    if (!typed.match) continue;
    const { remove, removeAfter = 0, text: written, stops } = typed.match;
    // `remove` counts back from the cursor and includes the character just typed.
    const from = position - remove;
    text = text.slice(0, from) + written + text.slice(position + removeAfter);
    // The cursor goes to the end of the first range to fill, or behind the written text if there
    // is none. `mk` starts at 0, writes `$$` and has its stop at 1, which gives `$¦$`.
    position = from + (stops[0]?.[0]?.to ?? written.length);
  }
  return `${text.slice(0, position)}¦${text.slice(position)}`;
}

/**
 * The context comes from the option letters: `M` asks for a display formula, `t` for text outside
 * of one.
 */
const contextOf = ({ options }: SnippetRule) => ({ block: options.includes('M'), math: !options.includes('t') });

test('every snippet that is a plain text fires when it is typed, none hidden behind a shorter one', () => {
  const plain = defaultSnippets.filter(({ options }) => options.includes('A') && !options.includes('r'));
  const typed = plain.filter(({ trigger }) => typeof trigger === 'string');
  for (const rule of typed) {
    // Builds the expected text by keeping the defaults, which may hold one level of braces, and
    // dropping the bare places.
    const wanted = (rule.replacement as string).replace(/\$\{\d+:((?:[^{}]|\{[^{}]*\})*)\}|\$\d+/g, '$1');
    // What stands before a trigger can block it, as `hmk` shows below, so the formula case ends in
    // a blank and the text case in a CJK character.
    const start = contextOf(rule).math ? 'z ¦' : '字¦';
    const got = typeKeys(rule.trigger as string, { ...contextOf(rule), start }).replace('¦', '');
    // `start` also counts the cursor mark, so one less is the length of the prefix to cut off.
    expect(got.slice(start.length - 1), `typed ${rule.trigger}`).toBe(wanted);
  }
  // Exact counts: adding or removing a rule means updating them, and a rule lost from the table
  // cannot go unnoticed.
  expect(typed.length).toBe(131);
  expect(defaultSnippets.length).toBe(187);
});

// In `x_1 + x_2^2`, the underscore opens `_{}`, and the blank after 1 moves behind the brace. In
// `y_n+1` the index is a letter, which a plus sign does not end, so the cursor stays inside.
test.each([
  // Names get their backslash, also as the first thing in a formula, and part from the next letter.
  ['2pix', '2\\pi x¦'],
  ['epsilon', '\\epsilon¦'],
  ['theta', '\\theta¦'],
  ['sinx', '\\sin x¦'],
  ['sinh', '\\sinh¦'],
  ['subseteq', '\\subseteq¦'],
  ['exists', '\\exists¦'],
  ['nexists', '\\nexists¦'],
  ['\\sum', '\\sum¦'],
  // Accents and indices
  ['xddot', '\\ddot{x}¦'],
  ['cdot', '\\cdot¦'],
  ['alphahat', '\\hat{\\alpha}¦'],
  ['alphasr', '\\alpha^{2}¦'],
  ['x12', 'x_{12}¦'],
  ['xhat12', '\\hat{x}_{12}¦'],
  ['xii', 'x_{i}¦'],
  ['\\frac12', '\\frac12¦'],
  // Fractions
  ['//', '\\frac{¦}{}'],
  ['(a+b)//2', '\\frac{a+b}{2¦}'],
  ['2pi r//', '\\frac{2\\pi r}{¦}'],
  ['(n/e)^n', '(n/e)^n¦'],
  // Brackets close themselves, and typing them all the same does no harm.
  ['f(x)+1', 'f(x)+1¦'],
  ['x_{1}+y', 'x_{1}+y¦'],
  ['\\{', '\\{¦'],
  // TeX as others write it comes out as they mean it.
  ['x_1 + x_2^2', 'x_{1} + x_{2}^2¦'],
  ['f(x_i), y_n+1', 'f(x_{i}), y_{n+1¦}'],
  ['\\frac{x_1}{2}', '\\frac{x_{1}}{2}¦'],
  ['\\sum_{i = 1}^n', '\\sum_{i = 1}^n¦'],
  // Words are not mathematics.
  ['"and', '\\text{and¦}'],
  ['land', '\\land¦'],
])('typing %s in a formula gives %s', (keys, expected) => {
  expect(typeKeys(keys)).toBe(expected);
});

test('environments take several lines only in display formulas', () => {
  expect(typeKeys('pmat', { block: true })).toBe('\\begin{pmatrix}\n¦\n\\end{pmatrix}');
  expect(typeKeys('pmat')).toBe('\\begin{pmatrix}¦\\end{pmatrix}');
  expect(typeKeys('align', { block: true })).toBe('\\begin{align}\n¦\n\\end{align}');
  expect(typeKeys('align')).toBe('\\begin{aligned}¦\\end{aligned}');
});

test('text stays text, apart from the two triggers that open a formula', () => {
  expect(typeKeys('@a // pmat and sum', { math: false })).toBe('@a // pmat and sum¦');
  expect(typeKeys('mk', { math: false })).toBe('$¦$');
  expect(typeKeys('设mk', { math: false })).toBe('设$¦$');
  expect(typeKeys('hmk', { math: false })).toBe('hmk¦');
});

test('prose after a forgotten "$$" is left alone', () => {
  const text = 'x = 1\n\nthis and';
  // Only `closed` differs between the two calls: the blank line stops the expansion in the
  // unclosed formula, while in the closed one `and` becomes `\cap`.
  const math = { ...formula(text, true), closed: false };
  const place = { text, position: text.length };
  expect(expandTyped(defaultSnippets, { ...place, math }).match).toBeNull();
  expect(expandTyped(defaultSnippets, { ...place, math: { ...math, closed: true } }).match?.text).toBe('\\cap');
});

test('Tab expands what would be in the way while typing', () => {
  const onTab = (text: string) => expandOnTab(defaultSnippets, text, text.length, formula(text, false))?.text;
  // Typing `\sum` leaves it as it is, as the table above shows; only Tab adds the limits.
  expect(onTab('\\sum')).toBe('\\sum_{i=1}^{N} ');
  expect(onTab('paxy')).toBe('\\frac{ \\partial x }{ \\partial y } ');
  // No match is `null`, which the optional chaining in `onTab` turns into `undefined`.
  expect(onTab('@a')).toBeUndefined();
});
