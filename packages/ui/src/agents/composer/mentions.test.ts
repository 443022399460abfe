/*
 * Checks how files are ranked for a mention, and how a chosen path replaces the unfinished mention
 * at the caret of a draft.
 */
import { expect, it } from 'vitest';
import { draftOf, setDraftText } from './drafts.ts';
import { completeFile, fileSearch, mentionOf } from './mentions.ts';

it('ranks files by name, then by folder, then by letters in their order', () => {
  const search = fileSearch(['c/art', 'trac', 'cart/a.js', 'a/my cart', 'a/Cart.json', 'notes/Re\u0301sume\u0301.md']);
  // "trac" is missing because its letters don't come in the order of the query.
  expect(search('CART')).toEqual(['a/Cart.json', 'a/my cart', 'cart/a.js', 'c/art']);
  expect(search('résu')).toEqual(['notes/Re\u0301sume\u0301.md']);
  expect(fileSearch([])('')).toEqual([]);
  // The names get shorter, from 99 letters to none, so the expected thirty are the shortest,
  // shortest first.
  const many = Array.from({ length: 100 }, (_, index) => `${'x'.repeat(99 - index)}.md`);
  expect(fileSearch(many)('')).toEqual(many.slice(-30).reverse());
});

it.each([
  ['Read @', '', '购物/说明.md', 'Read @购物/说明.md |'],
  ['看看@说明', '', '说明.md', '看看 @说明.md |'],
  ['Compare @re', ' with the others', 'docs/Read me.md', 'Compare @"docs/Read me.md" |with the others'],
  ['Compare @"Read m', '\nand go', 'docs/Read me.md', 'Compare @"docs/Read me.md" |\nand go'],
])('completes %j before %j', (before, after, path, said) => {
  setDraftText('.vibe::a', before + after, before.length);
  completeFile('.vibe::a', path);
  // The bar marks the caret. It ends up behind one space, which is added only where none follows.
  const { text, caret } = draftOf('.vibe::a');
  expect(`${text.slice(0, caret)}|${text.slice(caret)}`).toBe(said);
});

it.each(['me@home', 'a@"b" and', '@a b', 'none'])('leaves %j alone', (text) =>
  expect(mentionOf({ text })).toBeUndefined(),
);
