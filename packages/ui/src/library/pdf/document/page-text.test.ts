import { expect, it } from 'vitest';
import { wordsOf } from './page-text.ts';

it('puts characters together that only fill their line, and writes them as people do', () => {
  const lines = [...'﹁桜︑咲く﹂︒', 'abc', '说 明 ， 合 上 书 本', 'a b c d e f g', '增 ⻓'].map((str) => ({
    str,
    hasEOL: true,
  }));
  expect(wordsOf([...lines, {}])).toBe('「桜、咲く」。\nabc\n说明，合上书本\na b c d e f g\n增 长\n');
});
