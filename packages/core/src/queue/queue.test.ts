import { expect, it } from 'vitest';
import { createQueues } from './index.ts';

it('runs the jobs of a key one after another, and tells only its own caller of a failure', async () => {
  const inTurn = createQueues();
  const seen: string[] = [];
  const job = (name: string, ticks: number) => async () => {
    seen.push(`${name} begins`);
    for (let tick = 0; tick < ticks; tick++) await undefined;
    if (name === 'bad') throw new Error(name);
    seen.push(`${name} ends`);
  };
  const results = [inTurn('a', job('bad', 5)), inTurn('a', job('good', 5)), inTurn('b', job('other', 1))];
  expect((await Promise.allSettled(results)).map(({ status }) => status)).toEqual([
    'rejected',
    'fulfilled',
    'fulfilled',
  ]);
  expect(seen).toEqual(['bad begins', 'other begins', 'other ends', 'good begins', 'good ends']);
});
