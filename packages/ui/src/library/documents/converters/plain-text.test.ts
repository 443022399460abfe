/*
 * Checks how a plain text is divided into paragraphs and headings.
 */
import { expect, it } from 'vitest';
import { plainTextToHtml } from './plain-text.ts';

/**
 * Blocks are joined by line ends, and those within a paragraph become `<br>`.
 */
const blocks = (text: string) => [...plainTextToHtml(text)].join('').split('\n');
/** A text of 100 lines, of which so many are blank. */
const lines = (blank: number) =>
  Array.from({ length: 100 }, (_, at) => (at > 0 && at <= blank * 2 && at % 2 ? '' : 'a'));

// The limit is 100 / 20 = 5 blank lines: 4 stay below it, 5 do not.
it.each([
  ['every line with 4 of 100 blank', lines(4).join('\n'), 96],
  ['only between blank lines with 5', lines(5).join('\r\n'), 6],
])('makes paragraphs of %s', (_, text, count) => {
  expect(blocks(text)).toHaveLength(count);
});

// The second heading has 45 characters, over the limit of 40.
it.each([
  ['第十二章 渡口', '<h2>第十二章 渡口</h2>'],
  [`第十二章 ${'渡口'.repeat(20)}`, `<p>第十二章 ${'渡口'.repeat(20)}</p>`],
  ['Chapter IV', '<h2>Chapter IV</h2>'],
  ['Part 2: a <b>', '<h2>Part 2: a &lt;b&gt;</h2>'],
  ['Part of it', '<p>Part of it</p>'],
  ['楔子', '<h2>楔子</h2>'],
  ['序言里说', '<p>序言里说</p>'],
  ['　　a\n  b & c\n\n\n', '<p>a<br>  b &amp; c</p>'],
  ['', '<p>（空文件）</p>'],
])('reads %j', (text, html) => {
  expect(blocks(text)).toEqual([html]);
});
