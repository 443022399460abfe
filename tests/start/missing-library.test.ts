/*
 * Takes the folder of the chosen library away and checks that the application says so, begins
 * nothing in its place, and finds the library again when it is back. `data/config.json` holds the
 * path as `vaultPath`; the tests change what lies at that path by renaming a folder or swapping a
 * link. Messages may stand in another page than the main one, so the text of all pages is
 * searched.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { closedBy, createSandbox, startApplication } from '../harness/index.ts';

it.each(['Moon/sources/a.md', '.vibe/.ai/chats/chat1.json'])(
  'says so when the chosen library is away, and asks before it leaves %s',
  async (written) => {
    const sandbox = createSandbox();
    sandbox.write({
      'disk/Sky/.set.json': '{"name":"Sky"}',
      'data/config.json': JSON.stringify({ vaultPath: sandbox.path('disk') }),
    });
    // The configuration is written already, so the application starts with a path that leads
    // nowhere.
    renameSync(sandbox.path('disk'), sandbox.path('away'));
    const application = await startApplication({ sandbox });
    const shown = () =>
      Promise.all(
        application.page
          .context()
          .pages()
          .map((page) => page.locator('body').innerText()),
      );
    await vi.waitFor(async () => expect((await shown()).join()).toContain(`找不到书库文件夹 ${sandbox.path('disk')}`));
    const { page } = application;
    // Written while the library is away; only then does the folder return, so that there is
    // something to ask about.
    await page.evaluate((path) => window.kq.fs.writeText(path, '{}'), written);
    renameSync(sandbox.path('away'), sandbox.path('disk'));
    const question = await page.context().waitForEvent('page');
    await closedBy(question, question.getByRole('button', { name: '打开原来的书库' }).click());
    await page.locator('main').getByText('Sky').first().waitFor();
  },
);

it.runIf(existsSync('/dev/shm'))('begins no library in the empty folder that its disk has left', async () => {
  const sandbox = createSandbox();
  const disk = mkdtempSync('/dev/shm/kq-');
  onTestFinished(() => rmSync(disk, { recursive: true }));
  mkdirSync(join(disk, 'Sky'));
  writeFileSync(join(disk, 'Sky/.set.json'), '{"name":"Sky"}');
  const place = sandbox.path('disk');
  // The link plays the mounted disk: it can vanish while the files in `/dev/shm` stay whole.
  symlinkSync(disk, place);
  sandbox.write({ 'data/config.json': JSON.stringify({ vaultPath: place }) });
  const application = await startApplication({ sandbox });
  const showsSky = (page = application.page) => page.locator('main').getByText('Sky').first().waitFor();
  await showsSky();
  await application.quit();

  // Removes the link alone, not what it points to. The empty folder made next looks like a mount
  // point without its disk.
  rmSync(place);
  mkdirSync(place);
  const { page, windows, newWindow } = await application.restart();
  const pages = () =>
    Promise.all(
      page
        .context()
        .pages()
        .map((one) => one.locator('body').innerText()),
    );
  await vi.waitFor(async () => expect((await pages()).join()).toContain(`找不到书库文件夹 ${place}`));
  expect(readdirSync(place)).toEqual([]);
  for (const one of page.context().pages())
    if (one !== page) await closedBy(one, one.getByRole('button', { name: '关闭' }).click());

  await newWindow();
  // `rmdirSync` removes only an empty folder, so it would throw if the application had put
  // anything there since.
  rmdirSync(place);
  symlinkSync(disk, place);
  // Both windows, the old and the new one, have to show the library without another start.
  for (const one of await windows(2)) await showsSky(one);
});
