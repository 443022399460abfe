/*
 * Checks the search from words on the screen to source texts, and from a source text to the lines
 * that quote it.
 */
import { expect, it } from 'vitest';
import { linesWith, textsLike } from './find.ts';

const english = {
  '菜单（{keys}）': 'Menu ({keys})',
  新建集合: 'New collection',
  '在这里新建集合…': 'New collection in here…',
  '有 {n} 张。': 'It’s {n} {n|card|cards}.',
  '{n}': '{n}',
};
const german = { 新建集合: 'Neue Sammlung' };

// For `New collection` the exact text is 0 characters off and the longer one 9, hence their order.
it.each([
  ['menu (F10)', ['菜单（{keys}）']],
  ['New collection', ['新建集合', '在这里新建集合…']],
  ['neue  sammlung', ['新建集合']],
  ["It's 3 cards", ['有 {n} 张。']],
  ['有 3 张', ['有 {n} 张。']],
  ['something else', []],
])('finds the texts behind “%s”', (words, keys) => {
  expect(textsLike(words, [english, german])).toEqual(keys);
});

it('names the lines that have a text, however it is quoted there', () => {
  const code = "tx('新建');\ntx('新建集合');\nconst other = `新建`;\ntx('它\\'s\\n新');";
  expect(linesWith('新建', [['a.ts', code]])).toEqual(['a.ts:1', 'a.ts:3']);
  expect(linesWith("它's\n新", [['a.ts', code]])).toEqual(['a.ts:4']);
});
