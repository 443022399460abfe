/*
 * Gives standardInput a pipe that never writes, on fake timers, and expects empty text and a
 * notice.
 */
import { PassThrough } from 'node:stream';
import { expect, it, onTestFinished, vi } from 'vitest';
import { standardInput } from './task.ts';

it('says that a task begins without a pipe that stays silent', async () => {
  onTestFinished(() => void vi.useRealTimers());
  // Has to come before standardInput is called, which sets its timer at once.
  vi.useFakeTimers();
  vi.spyOn(process, 'stdin', 'get').mockReturnValue(new PassThrough() as never);
  const told = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const input = standardInput();
  await vi.advanceTimersByTimeAsync(3000);
  expect(await input).toBe('');
  expect(told).toHaveBeenCalledWith(expect.stringContaining('< '));
});
