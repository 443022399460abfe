import { expect, it } from 'vitest';
import { wordsOf } from './page-text.ts';

it('puts characters together that only fill their line, and writes them as people do', () => {
  const lines = ['说 明 ， 合 上 书 本', 'a b c d e f g', '增 ⻓', '﹁桜︑咲く﹂︒'].map((str) => ({ str, hasEOL: true }));
  expect(wordsOf([...lines, {}])).toBe('说明，合上书本\na b c d e f g\n增 长\n「桜、咲く」。\n');
});
