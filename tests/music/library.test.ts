/*
 * Exercises the library panel in two tests, one for choosing sounds and one for recovering from
 * damage. The first drags built-in and own sounds onto the lanes, or sends them there by keyboard,
 * and reads through another window what the engine's tracks then play. The second starts its own
 * catalogue, kills the engine in the middle of a download, and then damages, repairs, uninstalls
 * and restores the same pack. There the order matters, since a pack can only be missing from the
 * song after it was put to use.
 */
import { rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { OpenProject, ProjectSnapshot } from '@lumivane/core/music';
import type { Locator, Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { startCatalogue } from '../harness/catalogue.ts';
import { askEngine, askForPort, createSandbox, musicEngineOf, soundFile, startMusic } from '../harness/index.ts';

const soon = { timeout: 20_000 };

/**
 * Drops a library row onto the lanes with real mouse events. Rows are taken to be 56 pixels high
 * and the drop lands 20 pixels into one, so row 0 is at 20 and row 1 would be at 76.
 */
async function drag(page: Page, from: Locator, row: number) {
  const start = (await from.boundingBox())!;
  const lanes = (await page.locator('.mu-lanes').boundingBox())!;
  await page.mouse.move(start.x + 90, start.y + start.height / 2);
  await page.mouse.down();
  // Moving in several steps gives the page moves in between, so it can see a drag and not just a
  // jump.
  await page.mouse.move(lanes.x + 200, lanes.y + row * 56 + 20, { steps: 6 });
  await page.mouse.up();
}

/** What the engine's tracks play. */
async function listen(page: Page) {
  await askForPort(page);
  await page.waitForFunction(() => window.enginePorts.length > 0);
  const [{ path }] = await page.evaluate(() => window.kq.music.list());
  const { project } = await askEngine<OpenProject>(page, 'project.open', { path });
  // The project is opened once, but each call takes a new snapshot, so the function can be polled.
  // The instrument's fields are spread beside the name, which lets a test match both on one flat
  // object.
  return async () => {
    const { tables } = await askEngine<ProjectSnapshot>(page, 'project.snapshot', { project });
    return Object.values(tables.tracks).map(({ name, instrument }) => ({ name, ...instrument }));
  };
}

it('finds a sound, hears it and puts it on a track; takes in a folder of one’s own', async () => {
  const sandbox = createSandbox();
  const own = sandbox.path('home/My sounds');
  const pad = soundFile(1, (second) => 0.5 * Math.sin(second * 2764));
  const files = { 'home/My sounds/Warm pad.sfz': '<region> sample=pad.wav', 'home/My sounds/pad.wav': pad };
  await using app = await startMusic({ sandbox, files, answers: [[own]] });
  const { page } = app;
  const tracks = await listen(await app.newWindow());
  await page.getByRole('button', { name: '资源库' }).click();
  const library = page.getByRole('region', { name: '资源库' });
  const search = library.getByRole('searchbox');
  await library.getByRole('option', { name: '内置音色' }).waitFor();

  await search.fill('flute');
  const flute = library.getByRole('option', { name: 'Flute', exact: true });
  await flute.hover();
  const play = flute.getByRole('button', { name: '试听' });
  await play.click();
  await expect.poll(() => play.getAttribute('data-state'), soon).toBe('playing');
  // A second click stops the sound. The state is read straight afterwards without polling, so the
  // button has to go back to idle at once.
  await play.click();
  expect(await play.getAttribute('data-state')).toBe('idle');
  await drag(page, flute, 0);
  // Matching against an array also fixes its length: there must be exactly one track.
  await expect.poll(tracks, soon).toMatchObject([{ name: 'Flute', engine: 'synth', program: 73 }]);

  await search.fill('');
  await library.getByRole('button', { name: '添加音色文件夹…' }).click();
  await library.getByText('1 件').waitFor();
  const warm = library.getByRole('option', { name: 'My sounds' });
  // Dropping on the row that already has a track must change that track's instrument. A second
  // track would make the list too long and fail the match.
  await drag(page, warm, 0);
  await expect.poll(tracks, soon).toMatchObject([{ engine: 'sfz', asset: { path: `${own}/Warm pad.sfz` } }]);

  // By the keyboard, on the selected track.
  await search.fill('flute');
  await flute.waitFor();
  // Filling the search field left the focus there, so the arrows start from the field and walk
  // down to the result before Enter takes it.
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  await expect.poll(tracks, soon).toMatchObject([{ engine: 'synth', program: 73 }]);
  await search.fill('');

  // The .sfz file stays and only the sample it names goes, so the sound can still be dragged but
  // can no longer be played in full.
  rmSync(`${own}/pad.wav`);
  await drag(page, warm, 0);
  await page.getByText('这些轨的乐器或效果缺了文件').waitFor(soon);
});

it('goes on after the engine has died, repairs what is damaged, and brings back what a song lacks', async () => {
  const sandbox = createSandbox();
  const ring = soundFile(9, (second) => 0.5 * Math.sin(second * 2764));
  const files = { 'Sound.sfz': '<region> sample=ring.wav', 'ring.wav': ring };
  const hub = await startCatalogue(sandbox.path('catalogue'), [{ id: 'bell', tier: 3, entries: ['Sound.sfz'], files }]);
  const { catalogDir, fetchRewrite } = hub.libraryDev;
  const env = { KQ_MUSIC_CATALOG_DIR: catalogDir, KQ_MUSIC_DEV_FETCH: fetchRewrite };
  await using app = await startMusic({ sandbox, env });
  const { page } = app;
  const toggle = page.getByRole('button', { name: '资源库', exact: true });
  const library = page.getByRole('region', { name: '资源库' });
  const bell = library.locator('.mu-lib-row[data-pack="bell"]');

  await toggle.click();
  // Must be set before the install begins. The download of the sample then stops partway, which
  // keeps the progress bar up long enough for the engine to be killed in the middle of it.
  hub.mishaps.push({ path: 'ring.wav', stallAfter: 10_000 });
  await bell.getByRole('button', { name: '安装' }).click();
  await page.getByText('请署名').waitFor();
  await page.getByRole('button', { name: '同意并安装' }).click();
  await bell.getByRole('progressbar').waitFor();
  await toggle.click();
  // SIGKILL can't be caught, so the engine gets no chance to save or tidy up. The panel is closed
  // meanwhile and has to offer to go on when it is opened again.
  process.kill(musicEngineOf(app.process.pid!), 'SIGKILL');
  await toggle.click();
  await bell.getByRole('button', { name: '继续' }).click(soon);
  await bell.getByRole('button', { name: '用到工程里' }).click(soon);

  const installed = join(sandbox.data, 'tessik/library/bell/ring.wav');
  // Leaves six bytes where nine seconds of sound were, so comparing the file's size with the
  // original is enough to see the repair arrive.
  writeFileSync(installed, 'broken');
  const choose = async (name: string) => {
    await bell.click({ button: 'right' });
    await page.getByRole('menuitem', { name }).click();
  };
  await choose('校验');
  await library.getByText('缺 0 个、坏 1 个').waitFor();
  await library.getByRole('button', { name: '修复' }).click();
  await expect.poll(() => statSync(installed).size, soon).toBe(ring.length);
  await library.getByRole('button', { name: '返回' }).click();

  await choose('卸载');
  await page.getByText('用着它的轨道：Sound.sfz').waitFor();
  await page.getByRole('button', { name: '仍然卸载' }).click();
  // The track outlives its pack and says what it lacks; that entry is what the restore afterwards
  // has to clear.
  await page.getByRole('button', { name: '这条轨缺 bell' }).waitFor();
  await library.getByRole('button', { name: '缺 1 件乐器' }).click();
  await page.getByRole('menuitem', { name: /全部装回/ }).click();
  await page.getByRole('button', { name: '这条轨缺 bell' }).waitFor({ state: 'detached' });
});
