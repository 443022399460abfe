/*
 * Checks the device names read from browser descriptions.
 */
import { expect, it } from 'vitest';
import { deviceName } from './device-name.ts';

// `K` counts as no model, so `Mobile` decides between phone and tablet. The two Macintosh rows
// differ only in their touch points: 5 gives an iPad, 0 gives null.
it.each([
  ['(Linux; Android 14; Pixel 7 Build/UP1A) Chrome Mobile', 5, 'Pixel 7'],
  ['(Linux; Android 14; Pixel 7) Chrome Mobile', 5, 'Pixel 7'],
  ['(Linux; Android 10; K) Chrome Mobile', 5, '安卓手机'],
  ['(Linux; Android 10; K) Chrome', 5, '安卓平板'],
  ['(Android 14; Mobile; rv:140.0) Firefox', 5, '安卓手机'],
  ['(Macintosh; Intel Mac OS X) Safari', 5, 'iPad'],
  ['(iPad; CPU OS 12) Safari', 5, 'iPad'],
  ['(iPhone; CPU) Safari', 5, 'iPhone'],
  ['(Macintosh; Intel Mac OS X) Safari', 0, null],
])('names the device of %s', (about, maxTouchPoints, name) => {
  expect(deviceName({ userAgent: `Mozilla/5.0 ${about}`, maxTouchPoints })).toBe(name);
});
