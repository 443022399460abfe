/*
 * Checks that choosing another person's library neither copies one's own browsing history and bot
 * hosts into it nor lets its records delete that history. The test first makes such data and waits
 * until it reaches the own library, then switches and looks through the other one.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { createSandbox, startApplication } from '../harness/index.ts';

const soon = { timeout: 60_000 };
const visit = { url: 'https://clinic.test/results?patient=4711', title: 'Results', t: Date.now() };

it('tells somebody else’s library nothing of one’s own, and takes no deletions from it', async () => {
  const sandbox = createSandbox();
  const other = join(sandbox.home, 'Shared');
  mkdirSync(join(other, '.browser'), { recursive: true });
  // Covers everything from the beginning of time to an hour from now, so if it were obeyed, the
  // visit above would be deleted.
  const clears = [{ since: 0, at: Date.now() + 3_600_000 }];
  writeFileSync(join(other, '.browser/history-stranger.json'), JSON.stringify({ visits: [], clears }));
  const { page } = await startApplication({ sandbox, language: 'en', answers: [[other]] });
  // Paths are part of the text because `hosts` is sought as a folder name. Latin-1 gives every
  // byte a character, so binary files can be searched too.
  const textsIn = (folder: string) =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => `${join(parentPath, name)}\n${readFileSync(join(parentPath, name), 'latin1')}`)
      .join('\n');
  const visits = () => page.evaluate(() => localStorage.getItem('kq:browser-visits'));

  await page.evaluate((visit) => {
    localStorage.setItem('kq:browser-used', 'true');
    localStorage.setItem('kq:browser-visits', JSON.stringify([visit]));
  }, visit);
  await page.evaluate(() => window.kq.bots.rpc('bots.create', { name: 'Ada' }));
  await page.evaluate(() => window.kq.remote.set({ enabled: true }));
  await page.reload();
  // Without seeing both in the own library first, their absence from the other would prove
  // nothing.
  for (const own of ['patient=4711', '.bots/hosts/'])
    await vi.waitFor(() => expect(textsIn(sandbox.library)).toContain(own), soon);

  await page.evaluate(() => window.kq.vault.choose());
  await page.reload();
  // Waits until the application has written here itself, since the folder began with one file.
  // Checking sooner could pass merely because nothing had been written yet.
  await vi.waitFor(() => expect(readdirSync(join(other, '.browser'))).toHaveLength(4), soon);
  expect(textsIn(other)).not.toMatch(/patient|hosts/);
  expect(await visits()).toContain('patient=4711');
}, 240_000);
