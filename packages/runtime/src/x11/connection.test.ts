import { expect, it } from 'vitest';
import { findCookie } from './connection.ts';

const field = (text: string | Buffer) => {
  const size = Buffer.alloc(2);
  size.writeUInt16BE(Buffer.byteLength(text));
  return Buffer.concat([size, Buffer.from(text)]);
};
const entry = (display: string, name: string, data: string) =>
  Buffer.concat([Buffer.from([1, 0]), field('host'), field(display), field(name), field(data)]);

it('finds the display’s own secret among others', () => {
  const file = Buffer.concat([
    entry('1', 'MIT-MAGIC-COOKIE-1', 'other'),
    entry('0', 'XDM-AUTHORIZATION-1', 'kind'),
    entry('0', 'MIT-MAGIC-COOKIE-1', 'right'),
  ]);
  expect(findCookie(file, '0').toString()).toBe('right');
  expect(findCookie(file, '2').length).toBe(0);
});
