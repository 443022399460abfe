/*
 * Follows what a page types into local storage to the copy `page-storage.json` in the
 * application's folder. One window goes through both troubles in turn: a page that hangs soon
 * after it wrote, and a disk that takes no new file.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { openWindow } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { inPage, loaded, startSmallApplication } from '../harness/runtime.ts';

it('copies what was typed before a page hung, under a number of its own, and on a full disk', {
  timeout: 60_000,
}, async () => {
  const { folder } = await startSmallApplication('');
  const window = openWindow({ address: '/index.html' });
  await loaded(window);
  const copy = () => JSON.parse(readFileSync(join(folder, 'page-storage.json'), 'utf8'));
  const hang = 'const end = Date.now() + 4000; while (Date.now() < end);';
  await inPage(window, `localStorage.typed = 'words'; setTimeout(() => { ${hang} }, 500); 0`);
  // The loop begins 500 ms after the write and lasts 4000 ms. After one second the page is
  // therefore hanging, and the next `inPage` is answered at about 4.5 seconds.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await inPage(window, '0');
  // The browser may write this down with the number that the late answer took.
  const late = await inPage<string>(window, `localStorage['kq:storage']`);
  await expect.poll(() => copy().entries.typed, { timeout: 10_000 }).toBe('words');
  expect(copy().number).toBeGreaterThan(Number(late.split(' ')[1]));

  // As on a full disk, which takes only what has its room already.
  mkdirSync(join(folder, 'page-storage.json.partial'));
  // A folder now has the name of the partial file, so nothing can be written there. The new words
  // have to reach the spare file, while the copy keeps the old ones.
  await inPage(window, `localStorage.typed = 'more words'; 0`);
  const spare = () => readFileSync(join(folder, 'page-storage.json.spare'), 'utf8');
  await expect.poll(spare, { timeout: 10_000 }).toContain('"more words"');
  expect(copy().entries.typed).toBe('words');
});
