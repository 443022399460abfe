/*
 * Follows the application through closing its window while a phone is paired: it goes on serving,
 * comes back on a second launch, and ends on closing once the device is revoked.
 */
import { expect, it } from 'vitest';
import { launch } from '../harness/index.ts';
import { pairedPhone, startForPhones } from './steps.ts';

it('serves a phone without a window, brings that back, and ends with it once no device is paired', {
  timeout: 120_000,
}, async () => {
  const { app, port, sandbox } = await startForPhones({ 'data/Library/note.md': 'words' });
  const phone = await pairedPhone(app, port, 'operate');
  const close = () => app.page.evaluate(() => void window.kq.closeWindow());
  // The service worker can list the notifications while the window is away.
  const [helper] = app.page.context().serviceWorkers();
  const notices = () => helper!.evaluate('chrome.notifications.getAll().then(Object.keys)');
  await close();
  await expect.poll(app.output, { timeout: 20_000 }).toContain('goes on in the background');
  await expect.poll(notices).toHaveLength(1);
  await phone.reload();
  await phone.locator('.composer').waitFor();
  expect(await phone.evaluate(() => window.kq.fs.readText('note.md'))).toBe('words');

  // The second process ends at once with 0 and brings back the first one's window. It is the same
  // page, so app.page still answers, and the background notice goes.
  expect(await launch(sandbox).ended()).toBe(0);
  await expect.poll(() => app.page.evaluate(() => document.visibilityState)).toBe('visible');
  await expect.poll(notices).toEqual([]);
  const [device] = (await app.page.evaluate(() => window.kq.remote.status())).devices;
  // With its one device revoked, nothing keeps the application running, so this close ends the
  // process.
  await app.page.evaluate((id) => window.kq.remote.revoke(id), device!.id);
  await close();
  expect(await app.ended()).toBe(0);
});
