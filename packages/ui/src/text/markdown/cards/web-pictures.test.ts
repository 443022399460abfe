/*
 * Checks that marking puts the mark directly behind the address of a web picture, be it in an
 * inline image, a reference definition or an img tag, and leaves local pictures and plain links
 * alone.
 */
import { expect, it } from 'vitest';
import { withPicturesOnClick } from './web-pictures.ts';

const HELD = '#load-on-click';

it.each([
  ['![a](https://x.example/p.png?d=1)', `![a](https://x.example/p.png?d=1${HELD})`],
  ['![a][r]\n\n[r]: https://x.example/p.png', `![a][r]\n\n[r]: https://x.example/p.png${HELD}`],
  ['<img src="https://x.example/p.png">', `<img src="https://x.example/p.png${HELD}">`],
  [
    '![](https://x.example/p) ![](https://x.example/p2)',
    `![](https://x.example/p${HELD}) ![](https://x.example/p2${HELD})`,
  ],
  ['![own](a.png) [link](https://x.example)', '![own](a.png) [link](https://x.example)'],
])('keeps the web pictures of an agent from loading by themselves: %s', (text, held) => {
  expect(withPicturesOnClick(text)).toBe(held);
  // Marking a marked text changes nothing, so marks can't pile up when it is saved again.
  expect(withPicturesOnClick(held)).toBe(held);
});

it("leaves the user's own pictures, and refuses an address that it could not mark", () => {
  const own = '![a](https://x.example/own.png)';
  expect(withPicturesOnClick(`${own} ![b](https://y.example/)`, own)).toBe(`${own} ![b](https://y.example/${HELD})`);
  // Written with an entity, the address isn't found in the text as rendered, so the picture stays
  // unmarked and the call throws.
  expect(() => withPicturesOnClick('<img src="&#104;ttps://x.example">')).toThrow('原样');
});
