import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { loadFeatures } from './features.ts';

it('registers in the listed order, past features that fail to load or to register', async () => {
  const seen: string[] = [];
  const fail = () => {
    throw new Error('broken');
  };
  const register = await loadFeatures(
    [
      { name: 'slow', load: () => sleep(20, () => seen.push('slow')) },
      { name: 'unloadable', load: async () => fail() },
      { name: 'throwing', load: async () => fail },
      { name: 'quick', load: async () => () => seen.push('quick') },
    ],
    (name) => seen.push(`failed: ${name}`),
  );
  register();
  expect(seen).toEqual(['failed: unloadable', 'slow', 'quick']);
  await sleep(0);
  expect(seen.at(-1)).toBe('failed: throwing');
});
