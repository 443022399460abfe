/*
 * Checks that outer blocks get `dir="auto"` once right-to-left letters occur, both in HTML made
 * from markdown and in an existing document.
 */
import { expect, it } from 'vitest';
import { directBlocksIn, isPlainHtml, mdToHtml } from './index.ts';

/**
 * An empty `dir` in these pairs means that the block has none of its own.
 */
const directions = (root: ParentNode) =>
  [...root.querySelectorAll<HTMLElement>('ul, ol, table, blockquote')].map(({ localName, dir }) => [localName, dir]);

it('outer blocks run the way their letters do, and those in them as they do', () => {
  const text = '3. واحد\n\n   - two\n\n> اقتباس\n\n| اسم | age |\n|---|---|\n| ليلى | 30 |\n';
  const html = mdToHtml(text);
  expect(isPlainHtml(html)).toBe(true);
  const root = document.createElement('div');
  root.innerHTML = html;
  const expected = [
    ['ol', 'auto'],
    ['ul', ''],
    ['blockquote', 'auto'],
    ['table', 'auto'],
  ];
  expect(directions(root)).toEqual(expected);
  expect(mdToHtml('- one')).not.toContain('dir');

  // The first list lies within an element that states its direction, and the last within a list
  // that has just been given one, so both stay unmarked.
  root.innerHTML = '<div dir="ltr"><ul><li>واحد</li></ul></div><ul><li>اثنان<ul><li>two</li></ul></li></ul>';
  directBlocksIn(root);
  expect(directions(root)).toEqual([
    ['ul', ''],
    ['ul', 'auto'],
    ['ul', ''],
  ]);
});
