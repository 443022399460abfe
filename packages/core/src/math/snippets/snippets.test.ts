// biome-ignore-all lint/suspicious/noTemplateCurlyInString: snippets mark their places like this
import { expect, test } from 'vitest';
import {
  defaultSnippets,
  findNumerator,
  inAlignment,
  matchSnippet,
  mathTokenEnd,
  parseTabstops,
  type StoredSnippet,
  snippetFromStored,
  snippetToStored,
  wrapWithSnippet,
} from '../index.ts';

const inline = { math: true, block: false };

// JSON carries neither functions nor patterns, so this holds only if built-in names and pattern
// sources are enough to rebuild the rules.
test('a stored table works like the built-in one', () => {
  const stored = JSON.parse(JSON.stringify(defaultSnippets.map(snippetToStored))) as StoredSnippet[];
  const loaded = stored.map(snippetFromStored).filter((rule) => rule !== null);
  expect(loaded).toHaveLength(defaultSnippets.length);
  // Each text is tried with both settings of `block`, since `align`, for one, expands differently
  // in display and inline formulas.
  for (const before of [' alpha', 'x1', 'x_{1}2', '\\alpha sr', 'tayl', 'iden2', 'align', ' pmat', '(', 'x and'])
    for (const block of [false, true])
      expect(matchSnippet(loaded, before, { math: true, block }, true)).toEqual(
        matchSnippet(defaultSnippets, before, { math: true, block }, true),
      );
});

test('rules that can not be used are left out', () => {
  const rule: StoredSnippet = { trigger: 'ab', replacement: 'c', where: 'math', expand: 'auto', regex: false };
  expect(snippetFromStored(rule)).toEqual({ trigger: 'ab', replacement: 'c', options: 'mA' });
  expect(snippetFromStored({ ...rule, off: true })).toBeNull();
  expect(snippetFromStored({ ...rule, trigger: '' })).toBeNull();
  expect(snippetFromStored({ ...rule, trigger: '(', regex: true })).toBeNull();
  // An unknown name falls back to the replacement text instead of dropping the rule.
  expect(snippetFromStored({ ...rule, builtin: 'unknown' })).toMatchObject({ replacement: 'c' });
  // At the end of `y` this pattern matches only the empty text, which counts as no match; in `yxx`
  // it takes both `x`.
  const findsNothing = snippetFromStored({ ...rule, trigger: 'x*', regex: true })!;
  expect(matchSnippet([findsNothing], 'y', inline, true)).toBeNull();
  expect(matchSnippet([findsNothing], 'yxx', inline, true)).toMatchObject({ remove: 2 });
});

// Groups are ordered by number, not by position, so place 0 at 2 to 5 precedes place 1. The unused
// number 2 leaves no empty group.
test('places are grouped by number, and a number without a colon is text', () => {
  expect(parseTabstops('${1:f}(${0:{x}}) + $1 ${2} \\$3')).toEqual({
    text: 'f({x}) +  ${2} \\',
    stops: [
      [{ from: 2, to: 5 }],
      [
        { from: 0, to: 1 },
        { from: 9, to: 9 },
      ],
      [{ from: 16, to: 16 }],
    ],
  });
});

// With one mark character for the selection the stop lies at 19; the four characters of `a $1`
// move it by 3 to 22. The selection goes in after the places are read, so its `$1` stays text.
test('a sign typed over a selection wraps it, whatever the selection holds', () => {
  expect(wrapWithSnippet(defaultSnippets, 'U', 'a $1', inline)).toEqual({
    text: '\\underbrace{ a $1 }_{  }',
    stops: [[{ from: 22, to: 22 }]],
  });
  expect(wrapWithSnippet(defaultSnippets, 'x', 'a', inline)).toBeNull();
});

// `(a)(b)` keeps its parentheses because the last one closes the second pair, not the one at the
// start.
test.each([
  ['1 + 2x', '2x'],
  ['(a + b)', 'a + b'],
  ['(a)(b)', '(a)(b)'],
  ['y = \\frac{a b}{c}', '\\frac{a b}{c}'],
  ['\\left( a + b \\right)', '\\left( a + b \\right)'],
  ['\\{a\\}', '\\{a\\}'],
  ['a)', undefined],
  ['a ', undefined],
])('a slash after %s divides %s', (before, numerator) => {
  expect(findNumerator(before)?.numerator).toBe(numerator);
});

// Ends are exclusive, so `\frac{a}`, whose own brace closes last, gives its full length of 8.
test.each([
  ['b} + c', 2],
  [' x \\right) y', 10],
  ['\\alpha \\rangle', 14],
  ['\\frac{a}', 8],
  ['a + b', null],
])('the next closing bracket in %s ends at %s', (after, end) => {
  expect(mathTokenEnd(after)).toBe(end);
});

// An open brace or an inner `gathered` hides the cell around it; a closed `\frac{b}{c}` does not.
test.each([
  ['\\begin{pmatrix} a ', true],
  ['\\begin{aligned} a &= \\frac{b}{c}', true],
  ['\\begin{pmatrix} \\frac{a', false],
  ['\\begin{pmatrix} a \\end{pmatrix}', false],
  ['\\begin{pmatrix} \\begin{gathered} a', false],
])('%s ends in a cell: %s', (tex, expected) => {
  expect(inAlignment(tex)).toBe(expected);
});
