/*
 * Makes a backup, lets a second one fail for lack of room, then unpacks the surviving archive and
 * opens it as the library of a restarted application. The order matters, because the failed backup
 * must not harm the archive that is restored afterwards.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { createSandbox, needPeer, startApplication } from '../harness/index.ts';

it('backs the library up, says when the disk refuses, and the archive opens as a library', async (context) => {
  needPeer(context, 'unzip');
  const sandbox = createSandbox();
  // The file in disk makes sure that the folder to be chosen exists.
  sandbox.write({ 'disk/other': '', 'data/Library/读书/.set.json': '{"name":"多年的笔记"}' });
  const application = await startApplication({ sandbox, language: 'en', answers: [[sandbox.path('disk')]] });
  const { page } = application;
  const press = (name: string) => page.getByRole('button', { name }).click();
  await press('Settings');
  await page.getByText('Sync and backup').click();
  await press('Choose backup location');
  // Choosing the place already makes the first backup, without a press of the button.
  await page.getByText('(1 kept)').waitFor();

  // No file may now grow beyond 10 bytes, which stands in for a full disk.
  execFileSync('prlimit', [`--pid=${application.process.pid}`, '--fsize=10:']);
  await press('Back up now');
  await page.getByText('The last backup failed: This disk can’t take').waitFor();
  const folder = sandbox.path('disk/Lumivane Library Backup');
  const [archive, ...others] = readdirSync(folder);
  // The failed attempt must leave no partial file beside the first archive.
  expect(others).toEqual([]);

  await application.quit();
  execFileSync('unzip', ['-q', join(folder, archive!), '-d', sandbox.path('restored')]);
  const config = JSON.stringify({ vaultPath: sandbox.path('restored') });
  const restored = await application.restart({ files: { 'data/config.json': config } });
  await restored.page.locator('main').getByText('多年的笔记').waitFor();
});
