/*
 * Covers two moments at which syncing must not go on by itself: when the folder on the server is
 * gone, and when another library is opened. The first test works through the settings page against
 * a local WebDAV server and compares with the files in that server's folder. The second configures
 * sync through `window.kq` and answers the question that opens as a page of its own.
 */
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { closedBy, createSandbox, startApplication } from '../harness/index.ts';
import { startDav } from '../harness/webdav.ts';

it('connects a server in the settings, and asks there when its folder has been emptied', async (context) => {
  // `await using` disposes of the server when the test ends, also when an expectation fails.
  await using server = await startDav(context);
  const files = { 'data/Library/读书/.set.json': '{"name":"读书"}', 'data/Library/读书/sources/a.md': '多年的笔记' };
  const { page } = await startApplication({ language: 'en', files });
  const press = (name: string) => page.getByRole('button', { name }).click();
  const openPage = () =>
    page
      .getByRole('button', { name: /^Settings/ })
      .click()
      .then(() => page.getByRole('button', { name: 'Sync and backup', exact: true }).click());
  // Reads from the server's own folder, so it proves that the file arrived, whatever the page
  // claims.
  const uploaded = () => readFileSync(join(server.folder, '读书/sources/a.md'), 'utf8');
  await openPage();
  await page.getByLabel('Sync with').selectOption('Dropbox');
  await press('Connect Dropbox');
  await page.getByText('No Dropbox app ID yet').waitFor();

  await page.getByLabel('Sync with').selectOption('WebDAV');
  // Resolved with the first connection to a server that accepts but never answers, which keeps the
  // page in its connecting state for as long as the test needs.
  const asked = Promise.withResolvers<Socket>();
  const silent = createServer(asked.resolve).listen(0, '127.0.0.1');
  // The system picks the port, as 0 was asked for, and it is known only once the server listens.
  await once(silent, 'listening');
  await page.getByLabel('Server address').fill(`http://127.0.0.1:${(silent.address() as AddressInfo).port}/`);
  await page.getByLabel('Account').fill(server.settings.user);
  await page.getByLabel('Password').fill('wrong');
  await press('Test connection');
  const socket = await asked.promise;
  await page.getByRole('button', { name: 'Connecting' }).waitFor();
  // As long as the focus has before it is led on from what is gone.
  await page.waitForTimeout(300);
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  expect(await focused()).toBe('Test connection');
  // `close` merely stops new connections. The open one has to be destroyed, or the attempt would
  // go on waiting.
  silent.close();
  socket.destroy();
  await page.locator('.sync-bad').waitFor();
  expect(await focused()).toBe('Test connection');

  // The address is right now but the password still wrong, so this refusal comes from the real
  // server.
  await page.getByLabel('Server address').fill(server.settings.url);
  await press('Save and sync');
  await page.getByText('refused the account or password').waitFor();
  await page.getByLabel('Password').fill(server.settings.password);
  await page.keyboard.press('Enter');
  await page.getByText('Last synced').waitFor();
  expect(uploaded()).toBe('多年的笔记');

  await page.keyboard.press('Escape');
  rmSync(server.folder, { recursive: true });
  // The sync may reject here; uncaught, that would fail `evaluate` before the message can be
  // looked for.
  await page.evaluate(() => window.kq.sync.now().catch(() => {}));
  await page.getByText('Sync has stopped').waitFor();
  await openPage();
  await page.locator('.sync-guard .btn.p').click();
  await page.getByText('Last synced').waitFor();
  // The folder was deleted above, so the file can only be there because it was uploaded again.
  expect(uploaded()).toBe('多年的笔记');
});

it('asks before another library becomes one with what is on the drive', async () => {
  const sandbox = createSandbox();
  const other = join(sandbox.home, 'Other');
  // Somebody else syncs it, with a drive of their own.
  mkdirSync(join(other, '.sync'), { recursive: true });
  writeFileSync(join(other, '.sync/last-run.json'), '{"time":5,"folder":"","state":{"files":{}}}');
  // The first `choose` takes the folder and the answer `2`, and gives null. The second takes the
  // folder again, and its question is answered by a click.
  const { page } = await startApplication({ language: 'en', sandbox, answers: [[other], 2, [other]] });
  const server = { url: 'http://127.0.0.1:9', user: 'me', password: 'secret', auto: true };
  await page.evaluate((settings) => window.kq.sync.configure(settings), server);
  const choose = () => page.evaluate(() => window.kq.vault.choose());
  expect(await choose()).toBeNull();
  // Listens before the choice begins, so the dialog cannot open unnoticed. `choose` is not awaited
  // yet: it settles only after the click, and waiting for it here would never end.
  const asked = page.context().waitForEvent('page');
  const chosen = choose();
  const dialog = await asked;
  await closedBy(dialog, dialog.getByRole('button', { name: 'Open, stop syncing' }).click());
  // The library is open, and `auto`, set to true above, is off.
  expect([await chosen, (await page.evaluate(() => window.kq.sync.status())).auto]).toEqual([other, false]);
});
