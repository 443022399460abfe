import { expect, it } from 'vitest';
import { patient } from './harness.ts';

it('waits for a hanging engine once, and then leaves it alone for a while', async () => {
  let asked = 0;
  let answer: Promise<unknown> = new Promise(() => {});
  const run = patient(
    ((use: never) => {
      asked++;
      return answer.then(use);
    }) as never,
    20,
    60,
  );
  const ask = () => run(async () => 'here');
  for (let request = 0; request < 3; request++) await expect(ask()).rejects.toThrow();
  // Only the first request reached the engine; the other two were turned away during the rest.
  expect(asked).toBe(1);
  answer = Promise.resolve();
  await expect.poll(() => ask().catch(() => 'away')).toBe('here');
  // A refusal settles within the limit, so it starts no rest and the next request goes straight
  // through.
  answer = Promise.reject(new Error('refused'));
  await expect(ask()).rejects.toThrow('refused');
  answer = Promise.resolve();
  expect(await ask()).toBe('here');
});
