/*
 * Runs settle under fake timers while the words change from unsaved to saved and back before it
 * can look again.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import type { Calls } from './calls.ts';
import { createUnsaved } from './unsaved.ts';

it('has words saved at once that come while others are being saved', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const askToSave = vi.fn();
  const settled = vi.fn();
  const unsaved = createUnsaved({ isWriting: () => false } as Calls, askToSave);
  unsaved.report(true);
  void unsaved.settle().then(settled);
  unsaved.report(false);
  unsaved.report(true);
  await vi.advanceTimersByTimeAsync(200);
  // The second request comes after the 100 ms pause, and settle then waits for the newer words.
  expect([askToSave.mock.calls.length, settled.mock.calls.length]).toEqual([2, 0]);
  unsaved.report(false);
  await vi.advanceTimersByTimeAsync(500);
  expect(settled).toHaveBeenCalled();
});
