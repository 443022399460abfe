/*
 * Checks that only http and https addresses are taken from a link's file, in normalized form, and
 * that broken files give nothing.
 */
import { expect, it } from 'vitest';
import { parseWebLink } from './web-link.ts';

it.each([
  ['{"url":"https://www.example.org/a b","title":" A "}', 'https://www.example.org/a%20b'],
  ['{"url":"javascript:alert(1)","title":"A"}', undefined],
  ['{"url":"file:///etc/passwd"}', undefined],
  ['{"title":"A"}', undefined],
  ['not json', undefined],
])('takes from %s the address %s', (text, address) => {
  expect(parseWebLink(text)?.address).toBe(address);
});
