/*
 * Checks which pictures in a markdown text become links, in both notations, and which stay: local
 * files, code samples and pictures already known.
 */
import { expect, it } from 'vitest';
import { linkWebPictures } from './web-pictures.ts';

it.each([
  ['See ![a map](https://a.example/x.png?q "t") here', 'See [a map](https://a.example/x.png?q "t") here'],
  ['- ![](https://a.example/x.png)', '- [a.example](https://a.example/x.png)'],
  ['![x][r]\n\n[r]: https://a.example/x.png', '[x][r]\n\n[r]: https://a.example/x.png'],
  ['![x](&#104;ttps://a.example/x.png)', '[x](&#104;ttps://a.example/x.png)'],
  ['a <img src=https://a.example/x.png> b', 'a <a href="https://a.example/x.png">https://a.example/x.png</a> b'],
  ['![own](assets/x.png) <img src="assets/y.png">', null],
  ['`vec![1]` and\n\n```\n![x](https://a.example/x.png)\n```', null],
  ['![kept](https://known.example/x.png)', null],
])('%j', (text, linked) => {
  // A null in the table means that the text must come back unchanged; the second argument makes
  // the last picture a known one.
  expect(linkWebPictures(text, 'Before ![kept](https://known.example/x.png)')).toBe(linked ?? text);
});
