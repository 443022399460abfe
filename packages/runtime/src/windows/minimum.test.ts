/*
 * Runs the returned function on fake timers against a recorded resize, so the settling time passes
 * at once.
 */
import { expect, it, vi } from 'vitest';
import { keepMinimum } from './minimum.ts';

it('gives a window its least size back, unless the desktop insists on less', async () => {
  vi.useFakeTimers();
  const resize = vi.fn(async () => {});
  const follow = keepMinimum({ width: 420, height: 360 }, resize);
  // Each call cancels the timer before it, so only 200×900 is left to be corrected.
  for (const width of [500, 300, 200]) follow({ width, height: 900 });
  await vi.runAllTimersAsync();
  expect(resize.mock.calls).toEqual([[{ width: 420, height: 900 }]]);
  follow({ width: 200, height: 900 });
  await vi.runAllTimersAsync();
  expect(resize).toHaveBeenCalledOnce();
});
