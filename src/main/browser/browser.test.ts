/*
 * Checks which addresses count as sign-ins, including a lookalike host, and how popup sizes are
 * limited.
 */
import { expect, it } from 'vitest';
import { isAuthUrl, popupSize } from './popups.ts';

it.each([
  ['https://accounts.google.com/o/x', true],
  ['https://github.com/login/oauth/authorize', true],
  ['https://github.com/someone/repository', false],
  ['https://accounts.google.com.evil.test/', false],
  ['no address', false],
])('takes %s for a sign-in: %s', (url, expected) => expect(isAuthUrl(url)).toBe(expected));

it('keeps a popup within sensible sizes', () => {
  // Missing sides become 520 by 680; 200 is raised to 380, and 5000 lowered to 900.
  expect([['width=0', 'height=5000'], ['width=200'], undefined].map(popupSize)).toEqual([
    { width: 520, height: 900 },
    { width: 380, height: 680 },
    { width: 520, height: 680 },
  ]);
});
