/*
 * Pins the byte arithmetic for image data URLs and for clipped text.
 */
import { expect, it } from 'vitest';
import { clipBytes, dataUrlBytes } from './index.ts';

it('measures image data URLs only, however large', () => {
  const png = (data: string) => `data:image/png;base64,${data}`;
  const urls = [png('A'.repeat(1366)), png('AA\n=='), png('AAAA'.repeat(3e6)), png('?'), 'file:///a.png'];
  expect(urls.map(dataUrlBytes)).toEqual([1024, 1, 9e6, undefined, undefined]);
});

it('cuts between characters', () => {
  // Each character takes 3 bytes: 21,845 fill 65,535, the last byte stays unused, and 90,000 -
  // 65,535 = 24,465 are cut.
  expect(clipBytes('潮'.repeat(30_000), 65_536)).toEqual(['潮'.repeat(21_845), 24_465]);
  expect(clipBytes('a😀', 4)).toEqual(['a', 4]);
});
