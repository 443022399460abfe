/*
 * Pins down the text steps that make unfinished markdown presentable, each tested alone on plain
 * strings: repairing the last line, closing open blocks, cutting an open formula and splitting
 * into blocks. None of them needs a page or a typesetter.
 */
import { expect, test } from 'vitest';
import { closeOpenBlocks, cutOpenMath, repairLastLine, splitStreamBlocks } from './index.ts';

// The invisible U+2060 keeps the closing `*` and `**` from joining into one run of three. A dollar
// sign before a price stays, while one that opens a formula takes the rest of the line with it.
test.each([
  ['see [the docs](https://exa', 'see the docs'],
  ['a picture ![of a', 'a picture '],
  ['**bold *both', '**bold *both*\u2060**'],
  ['*italic **both', '*italic **both***'],
  ['**bold*', '**bold**'],
  ['`code', '`code`'],
  ['it costs $5 and', 'it costs $5 and'],
  ['where $x^2 + y', 'where'],
  ['with $x^*$ done', 'with $x^*$ done'],
])('the unfinished line %j reads %j', (line, repaired) => {
  expect(repairLastLine(line)).toBe(repaired);
});

test.each([
  ['text\n\n-', 'text\n'],
  ['text\n##', 'text'],
  ['````js\nlet a = `', '````js\nlet a = `\n````'],
  ['```mermaid\ngraph TD', '```mermaid\ngraph TD\n```\n<!--unfinished-diagram-->'],
  ['| a | b |', '| a | b |\n| --- | --- |'],
  ['| a | b |\n| --', '| a | b |\n| --- | --- |'],
  ['| a | b |\n| --- | --- |\n| **1', '| a | b |\n| --- | --- |\n| **1**'],
])('the unfinished text %j becomes %j', (text, closed) => {
  expect(closeOpenBlocks(text)).toBe(closed);
});

test.each([
  ['before \n\n$$\nx = 1', 'before \n\n'],
  ['a \\[ b', 'a'],
  ['inline `$$` and $$x$$ done', 'inline `$$` and $$x$$ done'],
  ['text\n\n    echo $$', 'text\n\n    echo $$'],
])('an open formula is cut from %j', (text, cut) => {
  expect(cutOpenMath(text)).toBe(cut);
});

test('blocks are frozen as long as the text before them stays', () => {
  const first = splitStreamBlocks('one\n\ntwo\n\nthree');
  expect(first).toMatchObject({ blocks: ['one', 'two', 'three'], frozen: 1 });
  // Windows line ends do not count as a change, so `one` and `two` still match the earlier result;
  // only the third block has grown.
  expect(splitStreamBlocks('one\r\n\r\ntwo\r\n\r\nthree\r\nmore', first).frozen).toBe(2);
  expect(splitStreamBlocks('other\n\ntwo', first)).toMatchObject({ blocks: ['other', 'two'], frozen: 0 });
});
