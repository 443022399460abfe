/*
 * Translates addresses to those that the browser loads and back, which must give the same text
 * again, escapes and query included.
 */
import { expect, it } from 'vitest';
import { fromPageAddress, toPageAddress } from './index.ts';

const table = { 'kq-media': 'http://media.x.localhost/SECRET', 'kq-pv': 'http://*-SECRET.x-pv.localhost' };

it.each([
  ['kq-media://vault/set/a%20b..%2Fc.png?t=1#x', 'http://media.x.localhost/SECRET/vault/set/a%20b..%2Fc.png?t=1#x'],
  ['kq-pv://0a1b/page%20one.html', 'http://0a1b-SECRET.x-pv.localhost/page%20one.html'],
  ['kq-other://vault/a.png', 'kq-other://vault/a.png'],
  ['https://example.com/kq-media://vault', 'https://example.com/kq-media://vault'],
])('%s is loaded from %s', (address, real) => {
  expect(toPageAddress(address, table)).toBe(real);
  expect(fromPageAddress(real, table)).toBe(address);
});

it('does not take a foreign address for one of its own', () => {
  // After `SECRET` no slash follows in the first; in the second, `evil.com/` stands where the host
  // belongs, and its dot and slash are not allowed there.
  for (const address of ['http://media.x.localhost/SECRETS/a', 'http://evil.com/-SECRET.x-pv.localhost/a'])
    expect(fromPageAddress(address, table)).toBe(address);
});
