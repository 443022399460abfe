/*
 * Passes a fixed secret and headers that both checks accept, then changes one header per case, so
 * a differing result can only come from that header.
 */
import { expect, it } from 'vitest';
import { isOwnRequest, isOwnSocket } from './key.ts';

const own = {
  host: 'app.lumivane.localhost',
  cookie: 'a=b; lumivane-key=s3cret',
  origin: 'http://app.lumivane.localhost',
};

it.each([
  ['the application’s own page', {}, true],
  ['a program without the key', { cookie: undefined }, false],
  ['a guessed key', { cookie: 'lumivane-key=s3cres' }, false],
  ['the user’s ordinary browser, which names the port', { host: 'app.lumivane.localhost:4711' }, false],
  ['a bare address', { host: '127.0.0.1:4711' }, false],
])('lets in %s: %s', (_, change, allowed) => {
  expect(isOwnRequest({ ...own, ...change }, 's3cret')).toBe(allowed);
  expect(isOwnSocket({ ...own, ...change }, 's3cret')).toBe(allowed);
});

// Host and cookie stay valid here, so `isOwnRequest` would accept these headers; the refusal rests
// on the origin alone.
it.each([undefined, 'null', 'http://media.lumivane.localhost', 'https://example.com'])(
  'opens no socket for %s',
  (origin) => {
    expect(isOwnSocket({ ...own, origin }, 's3cret')).toBe(false);
  },
);
