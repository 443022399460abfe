/*
 * Tests how cards become text: where clipAtBoundary cuts, how cardAttachment limits cards,
 * pictures and length, and how cardsAsText shortens an excerpt.
 */
import type { Card } from '@lumivane/core/formats';
import { expect, it } from 'vitest';
import { CARD_ATTACH, cardAttachment, cardsAsText, clipAtBoundary } from './card-context.ts';

const card = (id: string, fields: Partial<Card> = {}): Card => ({
  id,
  set: 's',
  kind: 'topic',
  note: '',
  tags: [],
  created: '',
  ...fields,
});

// The limit is 12 UTF-16 units. In the last case the emoji takes the twelfth and thirteenth, so a
// plain cut would leave half of it.
it.each([
  ['at a late blank', 'aaaaaaaa bbbbbbbb', 'aaaaaaaa'],
  ['not at an early one', 'aa bbbbbbbbbbbbbbb', 'aa bbbbbbbbb'],
  ['before open display math', 'ab $$x+y+z+1+2$$', 'ab'],
  ['before open inline math behind closed display math', '$$a$$ b $c+d+e+f$', '$$a$$ b'],
  ['through an escaped dollar', 'a\\$bbbbbbbbbbbb', 'a\\$bbbbbbbbb'],
  ['before half a character', 'aaaaaaaaaaa😀b', 'aaaaaaaaaaa'],
])('cuts %s', (_, text, kept) => {
  expect(clipAtBoundary(text, 12)).toBe(`${kept}…（已截断，原文共 ${text.length} 字）`);
});

it('attaches the first cards, and pictures while there is room', () => {
  const cards = Array.from({ length: 11 }, (_, at) => card(`c${at}`, { title: `T${at}`, image: `assets/${at}.png` }));
  const { text, images, label, shown } = cardAttachment(cards, new Set(['s/assets/1.png']));
  expect(text).toMatch(
    /^我选中了这 11 张卡片（只附上前 10 张）：\n\n【1】card:s\/c0\n标题：T0\n卡片主图（图片已附上）\n\n【2】.*\n.*\n卡片主图（图片读取失败）/,
  );
  // Of the ten cards shown, six have their picture attached, one fails to load and three go
  // without.
  expect(text.match(/图片未附上/g)).toHaveLength(3);
  // `assets/` has seven characters, so index 7 is the digit of the picture's name.
  expect(images.map(({ path }) => path[7]).join('')).toBe('023456');
  expect([label, shown]).toEqual(['T0 等 11 张', 10]);
});

it('keeps a long card within its budget', () => {
  const long = '句子。'.repeat(2000);
  const anchor = { type: 'pdf' as const, page: 3, rects: [] };
  const { text } = cardAttachment([
    card('a', { excerpt: long, note: long, tags: ['t'], source: 'sources/b.pdf', anchor }),
  ]);
  // The dot matches no line break, so excerpt and note must each stay on one line.
  expect(text).toMatch(/^我选中了这张卡片（card:s\/a，原文 b\.pdf p\.3）：\n摘录：.*\n笔记：.*\n（后面的内容已截断）$/);
  expect(text.length).toBeLessThanOrEqual(CARD_ATTACH.perCard);
  // Blanks are trimmed before the cut; otherwise the leading one would use up part of the 3.
  expect(cardsAsText([card('a', { title: 'T', excerpt: ' 12345 ' })], 3)).toBe('[卡片 card:s/a] T\n摘录：123…');
});
