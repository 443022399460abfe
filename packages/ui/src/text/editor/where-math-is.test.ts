/*
 * Holds reading, editing and typing to one answer about where the formulas of a text are. Each
 * text is rendered to HTML and also turned into editor decorations, and both must give the listed
 * TeX sources in order. The cursor is then walked through the text, and the lookup used while
 * typing must report a closed formula just where `findFormulas` has one between dollar signs. A
 * second table pins down unfinished and doubtful input, where only that lookup has an answer.
 */
import { EditorState } from '@codemirror/state';
import { beforeAll, expect, test } from 'vitest';
import { loadTypesetter } from '../../kit/typeset/index.ts';
import { findFormulas, mdToHtml } from '../markdown/index.ts';
import { findMathContext } from '../text-fields/index.ts';
import { buildBlocks, buildLines } from './live-preview/decorations.ts';
import { MathWidget } from './live-preview/formula-widget.ts';
import { markdownLanguage } from './markdown-language.ts';

beforeAll(loadTypesetter);

function inEditor(doc: string): string[] {
  const state = EditorState.create({ doc, extensions: markdownLanguage() });
  const found: { from: number; tex: string }[] = [];
  // Display formulas and formulas within a line may come from either builder, so both sets are
  // gathered before sorting by position.
  for (const decorations of [buildBlocks(state, false), buildLines(state, false, 0, doc.length)])
    decorations.between(0, doc.length, (from, _to, { spec }) => {
      if (spec.widget instanceof MathWidget) found.push({ from, tex: spec.widget.tex.trim() });
    });
  return found.sort((a, b) => a.from - b.from).map(({ tex }) => tex);
}

function inReading(text: string): string[] {
  const box = document.createElement('div');
  box.innerHTML = mdToHtml(text);
  // KaTeX keeps the TeX source in an `annotation` element, which is why the typesetter has to be
  // loaded first.
  return [...box.querySelectorAll('annotation')].map((source) => source.textContent.trim());
}

test.each<[text: string, ...formulas: string[]]>([
  ['$x$ 与 $a*b$ 和 $c*d$', 'x', 'a*b', 'c*d'],
  ['costs $5 and $6.'],
  ['a \\$5 and $x + $ b'],
  ['`$a$` and ``b`$c$`` but $d$', 'd'],
  ['```sh\necho $HOME $x$\n```\n\n$$\na\n\n+ b\n$$', 'a\n\n+ b'],
  ['- item\n\n  $$x$$\n\n1. \\(y\\) and \\[z^2\\]', 'x', 'y', 'z^2'],
  ['> quoted $q$\n\n| a | $t$ |\n|---|---|', 'q', 't'],
])('reading, editing and typing agree on where the formulas of %j are', (text, ...formulas) => {
  expect(inEditor(text)).toEqual(formulas);
  expect(inReading(text)).toEqual(formulas);

  const dollars = findFormulas(text).filter(({ source }) => source[0] === '$');
  for (let position = 1; position <= text.length; position++) {
    // The slice starts one character before the cursor, so a cursor between the two signs of `$$`
    // is passed over. In the text with `$$x$$` at 10, that skips positions 11 and 14 and still
    // checks 12 and 13.
    if (/^(?:\$\$|\$ \+|..`)/.test(text.slice(position - 1))) continue;
    const inside = dollars.some(({ from, to, source }) => {
      const delimiter = source.startsWith('$$') ? 2 : 1;
      return position >= from + delimiter && position <= to - delimiter;
    });
    // `$x + $` is left out because typing counts a blank before the closing sign as still inside,
    // while reading finds no formula there.
    if (!text.includes('$x + $')) expect(findMathContext(text, position)?.closed ?? false).toBe(inside);
  }
});

test.each([
  ['an empty formula', '$¦$', { block: false, closed: true }],
  ['a formula that nothing closes yet', 'so $x + ¦', { block: false, closed: false }],
  ['a blank typed at its end', '$x ¦$', { block: false, closed: true }],
  ['after a third display delimiter', '$$a$$ b $$ c\n\nd¦', { block: true, closed: false }],
  ['a price', 'costs $5 and ¦', null],
  ['a lone dollar sign', 'US$ and ¦', null],
  ['an escaped dollar sign', '\\$x and ¦', null],
  ['code', '`$x ¦`', null],
  ['after a pair that is no formula', '$x + $ and ¦', null],
])('typing in %s', (_, marked, expected) => {
  // The mark stands for the cursor and is taken out before the search, so `$¦$` becomes `$$` with
  // the cursor at 1.
  const position = marked.indexOf('¦');
  const found = findMathContext(marked.replace('¦', ''), position);
  if (expected) expect(found).toMatchObject(expected);
  else expect(found).toBeNull();
});
