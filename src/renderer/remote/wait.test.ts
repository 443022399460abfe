/*
 * Checks both ends of the wait: its own time running out, and an online event that cuts a minute
 * short.
 */
import { expect, it } from 'vitest';
import { waitUnlessWoken } from './wait.ts';

it('waits no longer than until the phone has a network again', async () => {
  const short = waitUnlessWoken(20).then(() => 'short');
  const long = waitUnlessWoken(60_000).then(() => 'long');
  expect(await Promise.race([short, long])).toBe('short');
  dispatchEvent(new Event('online'));
  expect(await long).toBe('long');
});
