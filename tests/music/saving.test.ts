/*
 * Checks what becomes of a person's edits when they can't be stored. The first test takes the
 * project folder away under the running app and puts it back, reading the saved file straight from
 * disk. The second freezes the engine process, so that an edit is never answered. In both the
 * window is asked to close while work is pending, and must stay open.
 */
import { readdirSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { musicEngineOf, startMusic } from '../harness/index.ts';

const soon = { timeout: 30_000 };

it('says that a song can’t be saved, holds the window, and leaves the song when it is deleted elsewhere', async () => {
  await using app = await startMusic();
  const { page, sandbox } = app;
  page.setDefaultTimeout(30_000);
  const music = join(sandbox.library, '.music');
  // The sandbox is new, so the one project made at the start is the first entry.
  const folder = join(music, readdirSync(music)[0]!);
  const file = join(folder, readdirSync(folder).find((name) => /\.tessik\.json$/.test(name))!);
  const tracks = () => Object.keys(JSON.parse(readFileSync(file, 'utf8')).tables.tracks).length;
  const addTrack = async () => {
    await page.getByRole('button', { name: '加轨道', exact: true }).click();
    await page.getByRole('menuitem', { name: '音频' }).click();
  };
  await addTrack();
  // The first save must be on disk before the folder is moved; otherwise the file could be missing
  // or half written for another reason.
  await vi.waitFor(() => expect(tracks()).toBe(1), soon);

  renameSync(folder, sandbox.path('away'));
  await addTrack();
  const notice = page.getByRole('alert').filter({ hasText: '工程的文件夹不在了' });
  await notice.waitFor();
  // The promise is dropped with void, as closing is held up by the question and waiting for it
  // here would block the test.
  await page.evaluate(() => void window.kq.closeWindow());
  await page.getByText('还有改动没能保存').waitFor();
  await page.getByRole('button', { name: '取消' }).click();
  renameSync(sandbox.path('away'), folder);
  await notice.waitFor({ state: 'detached' });
  // The second track was added while the folder was away. Finding it in the file shows that the
  // edit was kept and written once the folder was back.
  expect(tracks()).toBe(2);

  await page.evaluate((path) => window.kq.music.trash(path), file);
  await page.getByRole('button', { name: '新建工程' }).waitFor();
});

it('says that a stuck engine was ended, keeps the window for what it left unanswered, and lets go of the song', async () => {
  await using app = await startMusic();
  const { page } = app;
  page.setDefaultTimeout(90_000);
  const resumed = () => page.evaluate(() => localStorage.getItem('kq:music-project'));
  // The project must first be remembered, or the later check that it has been let go would prove
  // nothing.
  await vi.waitFor(async () => expect(await resumed()).toContain('.tessik.json'), soon);

  // Stopped, not killed: the process still exists, so the app can notice the trouble only by the
  // missing answers.
  process.kill(musicEngineOf(app.process.pid!), 'SIGSTOP');
  await page.locator('.mu-title').fill('Rain');
  await page.locator('.mu-title').press('Enter');
  await page.waitForTimeout(3000);
  await page.evaluate(() => void window.kq.closeWindow());
  await page.getByText('音乐引擎卡住了').first().waitFor();
  expect(await resumed()).toBe('""');
  await page.waitForTimeout(6000);

  // The window is still there to be used, although closing was asked for above. The project is
  // left first, and only then is the engine tried again.
  await page.getByRole('button', { name: '关闭工程' }).click();
  await page.getByRole('button', { name: '重试' }).click();
  await page.getByRole('button', { name: '新建工程' }).waitFor();
}, 240_000);
