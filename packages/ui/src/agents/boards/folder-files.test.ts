/*
 * Runs `listFolderFiles` on made-up listers to pin its limits and its sharing; each test takes a
 * root of its own, as listings are kept by root.
 */
import { expect, it, vi } from 'vitest';
import { listFolderFiles } from './folder-files.ts';

const files = (count: number) => Array.from({ length: count }, (_, index) => ({ name: `f${index}`, dir: false }));
const folders = (...names: string[]) => names.map((name) => ({ name, dir: true }));

it('goes eight levels deep, past folders that fail or are skipped, and shares the listing', async () => {
  const list = vi.fn(async (_: string, folder: string) => {
    if (folder.endsWith('locked')) throw new Error('no');
    return [...files(1), ...folders('locked', 'node_modules', 'a')];
  });
  const listing = listFolderFiles('C:\\deep', list);
  expect(await listing).toEqual(Array.from({ length: 9 }, (_, level) => `${'a\\'.repeat(level)}f0`));
  expect(listFolderFiles('C:\\deep', list)).toBe(listing);
});

it('stops between folders once it has 4,000 files', async () => {
  // The root and `a` give 3000 files, so `b` is still listed; at 4500 the walk ends.
  expect(await listFolderFiles('/wide', async () => [...files(1500), ...folders('a', 'b')])).toHaveLength(4500);
});
