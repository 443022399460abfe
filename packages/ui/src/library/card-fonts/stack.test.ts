/*
 * Checks the order of the font lists, their generic ending, the separate fonts for titles and the
 * ids to download. Scripts in use and the language are passed in, so the results don't depend on
 * the browser's languages.
 */
import { expect, it } from 'vitest';
import type { Script } from './catalogue.ts';
import { type CjkScript, cardFontStack } from './stack.ts';

const usual = { latin: 'sans', zh: 'sans', ja: 'sans', ko: 'sans', cyr: 'sans' };

// In the fourth case only Japanese is in use, yet Chinese comes before it because it is asked for
// as `first`.
it.each<[string, Script[], CjkScript | undefined, string]>([
  ['ja', ['ja'], undefined, 'Segoe JP SC'],
  ['zh', ['zh', 'ko'], undefined, 'Segoe SC KR'],
  ['en', ['ko', 'cyr'], undefined, 'Cyrillic Segoe KR SC'],
  ['en', ['ja'], 'zh', 'Segoe SC JP'],
  ['zh', ['zh', 'ja', 'ko'], 'ko', 'Segoe KR SC JP'],
])('orders the fonts in %s with %j in use and %s first', (language, inUse, first, order) => {
  const { css } = cardFontStack(usual, first, inUse, language);
  // Leaves one word per script: "Noto Sans CJK JP" counts as JP, and Segoe stands for Latin.
  expect(css.match(/Cyrillic|Segoe|(?<=CJK )\w+/g)?.join(' ')).toBe(order);
});

it('ends with the generic family, has own fonts for titles, and names what must be downloaded', () => {
  const stack = (chosen: object) => cardFontStack({ ...usual, ...chosen }, undefined, ['zh'], 'zh');
  // A monospace Latin font decides the generic family, even over a Chinese serif.
  expect(stack({ latin: 'mono', zh: 'serif' }).css).toMatch(/, monospace$/);
  expect(stack({ zh: 'serif-sans' })).toMatchObject({
    css: expect.stringMatching(/Songti.*, serif$/),
    titleCss: expect.stringContaining('PingFang'),
  });
  // Klee is chosen but not listed, since Japanese isn't among the scripts in use.
  expect(stack({ latin: 'literata', zh: 'wenkai', ja: 'klee' }).dl).toEqual(['literata', 'wenkai']);
});
