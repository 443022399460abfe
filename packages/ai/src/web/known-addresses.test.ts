/*
 * Checks how addresses written by others are told from those a model made up, and how addresses
 * are picked out of running text. Each row asks a fresh set that holds three added addresses, with
 * `SAID` as the user's words.
 */
import { expect, it } from 'vitest';
import { addressesIn, createKnownAddresses } from './known-addresses.ts';

const SAID = 'Compare with flowers.test, and read https://news.test/list?tag=roses. My notes are in plan.md';

// Page 2 of the roses list passes because the list without a page number was said, and page 8
// because page 7 was added; page 9 would need page 8. `plan.md` reads as a file name, not as a
// site.
it.each<[string, boolean]>([
  ['https://flowers.test/', true],
  ['http://www.flowers.test', true],
  ['https://flowers.test/special?list=Anna', false],
  ['https://flowers.test/Anna', false],
  ['https://flowers.test/#Anna', false],
  ['https://anna.flowers.test/', false],
  ['https://anna@flowers.test/', false],
  ['https://plan.md/', false],
  ['https://news.test/list?tag=roses', true],
  ['https://news.test/list?tag=roses&page=2', true],
  ['https://news.test/list?tag=roses&page=4711', false],
  ['https://news.test/list?tag=roses&page=47', false],
  ['https://news.test/list?tag=roses&anna=2', false],
  ['https://news.test/list?tag=anna', false],
  ['https://shop.test/a', true],
  ['https://shop.test/a/b', false],
  ['https://shop.test/all?page=2', true],
  ['https://shop.test/all/page/2/', true],
  ['https://shop.test/new?page=8&by=price', true],
  ['https://shop.test/new?page=9&by=price', false],
])('tells an address that others have written from one of the model’s own: %s', (url, isKnown) => {
  const known = createKnownAddresses();
  known.add(['https://shop.test/a', 'https://shop.test/all', 'http://shop.test/new?page=7&by=price']);
  expect(known.has(url, SAID)).toBe(isKnown);
});

it('finds addresses with all that belongs to them', () => {
  // Each address ends differently here: at a bracket opened before it, a closing quote or a
  // Chinese full stop.
  const text =
    "[Lily](https://a.test/Lily_(plant)), (see https://a.test/b), 'https://a.test/l'avion', 看https://a.test/c。好";
  const names = addressesIn(text).map((url) => url.replace('https://a.test/', ''));
  expect(names).toEqual(['Lily_(plant)', 'b', "l'avion", 'c']);
});
