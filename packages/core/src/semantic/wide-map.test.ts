/*
 * Runs one repeatable series of sets and deletes on each hash map and on a plain `Map`, then
 * compares them key by key and by size.
 */
import { expect, it } from 'vitest';
import { TextMap, WideMap } from './wide-map.ts';

it.each([
  ['text', TextMap],
  ['wide', WideMap],
])('a %s map holds what a plain one would after many changes', (_, Kind) => {
  const [found, plain] = [new Kind<number>(), new Map<string, number>()];
  let seed = 1;
  const random = (below: number) => {
    // The product stays far below 2^53, so the remainder is exact.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  for (let step = 0; step < 40_000; step++) {
    const key = `card:Set ${random(40)}/card${random(300)}`;
    if (random(5) < 2) {
      found.delete(key);
      plain.delete(key);
    } else {
      found.set(key, step);
      plain.set(key, step);
    }
  }
  // All 12,000 possible keys, so that a deleted one still found shows too.
  const all = Array.from({ length: 40 * 300 }, (_, at) => `card:Set ${at % 40}/card${Math.floor(at / 40)}`);
  expect(all.filter((key) => found.get(key) !== plain.get(key) || found.has(key) !== plain.has(key))).toEqual([]);
  expect(found.size).toBe(plain.size);
});
