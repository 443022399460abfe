/*
 * Checks how a running process answers another launch, and how it makes way for one. Each case
 * hands `secondLaunch` or `makeWay` small fake ports and looks at the calls they receive, so no
 * real window or process is needed.
 */
import { expect, it, vi } from 'vitest';
import { makeWay, secondLaunch } from './launches.ts';

it.each([
  { args: ['lumivane'], windows: 'hidden', does: ['bring back'] },
  { args: ['lumivane'], windows: 'open', does: ['focus'] },
  { args: ['lumivane'], windows: 'minimised', does: ['restore', 'focus'] },
  { args: ['lumivane', 'note.md'], windows: 'hidden', does: [] },
])('a second launch with $args while the window is $windows: $does', async ({ args, windows, does }) => {
  const done: string[] = [];
  const step = (name: string) => async () => void done.push(name);
  await secondLaunch(
    { args, folder: '/', data: null },
    {
      // Once files are opened, `secondLaunch` returns before it looks at a window, so the
      // `note.md` case expects no step although the window is hidden.
      openFiles: (given) => given.includes('note.md'),
      realWindows: () => [
        {
          isVisible: () => windows !== 'hidden',
          isMinimised: () => windows === 'minimised',
          restore: step('restore'),
          show: step('show'),
          focus: step('focus'),
        },
      ],
      bringBack: step('bring back'),
    },
  );
  expect(done).toEqual(does);
});

it.each([
  { isReplaced: true, isIdle: true, quits: 1 },
  { isReplaced: true, isIdle: false, quits: 0 },
  { isReplaced: false, isIdle: true, quits: 0 },
])('ends for a new version only where nobody misses it: %o', ({ isReplaced, isIdle, quits }) => {
  const quit = vi.fn();
  makeWay({ closingWindows: () => [], isReplaced: () => isReplaced, isIdleUnseen: () => isIdle, quit });
  expect(quit).toHaveBeenCalledTimes(quits);
});

it('brings the question about unsaved words to the front, and lets the launch wait for what follows', () => {
  // The clock stands still until the test moves it, which makes the two-second grace period exact.
  vi.useFakeTimers();
  const focus = vi.fn();
  const nothing = async () => {};
  const window = { isVisible: () => true, isMinimised: () => false, restore: nothing, show: nothing, focus };
  const closing = [window];
  const isEnding = makeWay({
    closingWindows: () => closing,
    isReplaced: () => false,
    isIdleUnseen: () => false,
    quit: () => {},
  });
  expect([focus.mock.calls.length, isEnding()]).toEqual([1, true]);
  closing.pop();
  // The call above, made while a window was closing, set the end of the wait to 2000 ms later. No
  // time has passed since, so the answer stays true without windows; 5000 ms later it is false.
  expect(isEnding()).toBe(true);
  vi.advanceTimersByTime(5000);
  expect(isEnding()).toBe(false);
  vi.useRealTimers();
});
