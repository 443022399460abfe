/*
 * Pins down which texts have a front matter block and how hand-written values in it are read.
 */
import { expect, it } from 'vitest';
import { parseFrontMatter } from './index.ts';

it.each([
  ['no block', null],
  ['---\nname: a\n', null],
  ['---\n---\nbody\n---\nmore', { data: {}, body: 'body\n---\nmore' }],
  ['\uFEFF---\r\nname : a\r\n--- \t', { data: { name: 'a' }, body: '' }],
])('finds the block of %j', (text, expected) => {
  expect(parseFrontMatter(text)).toEqual(expected);
});

// List items must be indented, so `- x` at the margin gives nothing. A repeated key takes its last
// value.
it.each([
  ['a: [read, "write", ] # why', ['read', 'write']],
  ['a:\n  - x\n\n  - "y"', ['x', 'y']],
  ['a:\n- x', undefined],
  ['a: >-\n  one\n\n    two\nb: c', 'one two'],
  ['a: |\n  one\n\n    two: 2', 'one\n\n  two: 2'],
  ['a: "x # y" # why', 'x # y'],
  ["a: it's C#: use it # that's why", "it's C#: use it"],
  ['a: first\n  skipped\na: last', 'last'],
])('reads the value of %j', (block, value) => {
  expect(parseFrontMatter(`---\n${block}\n---\n`)?.data.a).toEqual(value);
});

// On an ordinary object, assigning `__proto__` would set the prototype and leave no entry.
it('takes any key', () => {
  expect(Object.entries(parseFrontMatter('---\n__proto__: [a]\n---')?.data ?? {})).toEqual([['__proto__', ['a']]]);
});
