/*
 * Checks how an address that the browser opened unasked is passed on, and how the pointer's
 * distance tells closing a window from quitting.
 */
import { expect, it, vi } from 'vitest';
import { onApp } from '../application/index.ts';
import { answerSystem, isFarFromButton } from './index.ts';

it('hands links to the user’s own browser, and takes a click in the Dock for the application', async () => {
  const run = vi.fn(async () => {});
  const activate = vi.fn();
  onApp('activate', activate);
  const program = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome';
  await answerSystem('https://example.org/?a=1', program, run);
  // The program's path is cut after `.app`, since `open -a` is given the bundle.
  const app = '/Applications/Google Chrome.app';
  expect(run.mock.calls).toEqual([['open', ['-n', '-a', app, '--args', 'https://example.org/?a=1']]]);
  expect(activate).not.toHaveBeenCalled();
  await answerSystem('chrome://newtab/', program, run);
  // Still one run: an address that is neither web nor file only activates the application.
  expect([run.mock.calls.length, activate.mock.calls.length]).toEqual([1, 1]);
});

// Distances from the corner at 300, 200 are about 18, 120 and 885; only the last exceeds 200.
it.each([
  ['its close button', { x: 314, y: 212 }, false],
  ['beside it, a moment later', { x: 380, y: 290 }, false],
  ['the Dock', { x: 700, y: 990 }, true],
])('tells a window that closes from one that is asked as the application quits: %s', (_, pointer, quits) => {
  expect(isFarFromButton(pointer, { x: 300, y: 200, width: 900, height: 700 })).toBe(quits);
});
