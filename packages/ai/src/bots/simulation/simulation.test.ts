import { expect, it } from 'vitest';
import { playDeaths } from './index.ts';

const settle = () => new Promise<void>((done) => setImmediate(done));

it('loses and repeats nothing, wherever the application dies', async () => {
  const { faults, points } = await playDeaths([], settle);
  expect(faults).toEqual([]);
  for (let at = 1; at <= points; at++) expect([at, (await playDeaths([at], settle)).faults]).toEqual([at, []]);
}, 60_000);
