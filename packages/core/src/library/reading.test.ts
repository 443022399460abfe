/*
 * Checks, with a fake store that counts overlapping requests, that `TextReader` has several of
 * them under way at once.
 */
import { expect, it } from 'vitest';
import { TextReader } from './reading.ts';
import type { VaultFS } from './types.ts';

it('waits for several requests at a time where each has a long way, as from a phone', async () => {
  let [underWay, most] = [0, 0];
  const readTexts = async (paths: string[]) => {
    most = Math.max(most, ++underWay);
    await Promise.resolve();
    underWay--;
    return paths;
  };
  const reader = new TextReader({ readTexts } as unknown as VaultFS);
  const paths = Array.from({ length: 1000 }, (_, at) => `Reading/cards/${at}.md`);
  expect(await Promise.all(paths.map((path) => reader.read(path)))).toEqual(paths);
  // At 32 paths a request, 1000 paths take 32 requests, of which up to 8 overlap.
  expect(most).toBeGreaterThan(6);
});
