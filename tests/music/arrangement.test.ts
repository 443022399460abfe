/*
 * Drives the song editor with real mouse and keyboard input and checks the outcome on the page or
 * in the engine's own tables. The first test stays with the user: tracks, clips, playback, undo
 * and the width of the track list. The second opens another window, which listen() turns into a
 * second writer, so that an agent's edits meet the user's in one song. Its steps build on each
 * other: the tempo points and sounds left by one are the starting numbers of the next, so they
 * can't be reordered or run alone.
 */
import { writeFileSync } from 'node:fs';
import type { OpenProject, ProjectSnapshot } from '@lumivane/core/music';
import type { Locator, Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { askEngine, askForPort, dragFilesTo, soundFile, startMusic, step } from '../harness/index.ts';

const soon = { timeout: 20_000 };
const ROW = 56;

/** Drags on the lanes: the row, and how far across. */
async function drag(page: Page, row: number, from: number, to: number, key?: string) {
  const { x, y, width } = (await page.locator('.mu-lanes').boundingBox())!;
  // The row becomes pixels here, while from and to stay fractions of the width: row 1 gives 1 * 56
  // + 25 = 81 below the top edge, inside the second row.
  const height = y + row * ROW + 25;
  await page.mouse.move(x + from * width, height);
  await page.mouse.down();
  // The key goes down after the mouse button and comes up after it, so it is still held at the
  // moment of the drop.
  if (key) await page.keyboard.down(key);
  await page.mouse.move(x + to * width, height, { steps: 5 });
  await page.mouse.up();
  if (key) await page.keyboard.up(key);
}

async function addTrack(page: Page, family: string) {
  await page.getByRole('button', { name: '加轨道' }).click();
  await page.getByRole('menuitem', { name: family, exact: true }).click();
  // Waiting for the selected, still empty track makes sure that it is in the list before a caller
  // draws on it.
  await page.getByRole('option', { name: `${family}，0 个片段`, selected: true }).waitFor();
}

/** The song as the engine has it, and an agent beside the user. */
async function listen(page: Page) {
  await askForPort(page);
  await page.waitForFunction(() => window.enginePorts.length > 0);
  // Takes the first song listed, so at least one has to exist by now.
  const [{ path }] = await page.evaluate(() => window.kq.music.list());
  const { project } = await askEngine<OpenProject>(page, 'project.open', { path });
  return {
    // Fetches a new snapshot at each call, so a poll over it sees later changes.
    tables: async () => (await askEngine<ProjectSnapshot>(page, 'project.snapshot', { project })).tables,
    asAgent: (...commands: object[]) =>
      askEngine(page, 'project.transact', { project, commands, actor: 'agent:t1', label: 'AI' }),
  };
}

it('builds a song from tracks and clips, plays it and takes steps back', async () => {
  await using app = await startMusic();
  const { page } = app;
  await addTrack(page, '贝斯');
  // A drag over an empty lane draws a clip, here from 2% to 22% of the width. The Alt drags below
  // rely on 10% lying inside it.
  await drag(page, 0, 0.02, 0.22);
  const bass = (count: number) => page.getByRole('option', { name: `贝斯，${count} 个片段` }).waitFor();
  await bass(1);

  await page.keyboard.press('Space');
  const place = page.locator('.mu-place output');
  // Reaching bar 2 proves that the playhead moves. One digit is allowed before the dot, so bar 10
  // would no longer match.
  await expect.poll(() => place.textContent(), soon).toMatch(/^[2-9]\./);
  await page.keyboard.press('Space');

  // Alt copies; the keys repeat, split and delete what the arrows choose.
  await drag(page, 0, 0.1, 0.6, 'Alt');
  await bass(2);
  await drag(page, 0, 0.1, 0.6, 'Alt');
  await page.getByText('这里放不下，会压到别的片段').waitFor();
  await bass(2);
  await page.getByRole('listbox', { name: '轨道' }).focus();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('r');
  await bass(3);
  await page.keyboard.press('Delete');
  await bass(2);
  // Undo runs backwards: the first brings back the deleted clip (2 to 3), the second takes away
  // the repeated one (3 to 2).
  await page.keyboard.press('Control+z');
  await page.getByText('撤销了：删除片段').waitFor();
  await bass(3);
  await page.keyboard.press('Control+z');
  await bass(2);

  const heads = page.getByRole('listbox', { name: '轨道' });
  const { x, y, width } = (await heads.boundingBox())!;
  // From width - 2 to width + 38 the pointer travels 40 pixels, which is exactly what the list has
  // to gain.
  await page.mouse.move(x + width - 2, y + 200);
  await page.mouse.down();
  await page.mouse.move(x + width + 38, y + 200, { steps: 4 });
  await page.mouse.up();
  expect((await heads.boundingBox())!.width).toBe(width + 40);
});

it('keeps what an agent changes on the ruler, shows where it worked, and takes in recordings at their speed', async () => {
  await using app = await startMusic();
  const { page, sandbox } = app;
  await addTrack(page, '钢琴');
  const { tables, asAgent } = await listen(await app.newWindow());
  const ruler = page.locator('.mu-ruler');
  const { width } = (await ruler.boundingBox())!;
  const tempo = page.locator('[data-kind=tempo]');
  const popup = page.getByRole('dialog', { name: '曲速' });
  await step('sets a second tempo', async () => {
    await ruler.dblclick({ position: { x: width * 0.5 + 2, y: 37 } });
    await expect.poll(() => tempo.count(), soon).toBe(2);
    await tempo.nth(1).click();
    await popup.getByLabel('BPM').fill('90');
    await page.keyboard.press('Enter');
    await expect.poll(() => tempo.allTextContents(), soon).toEqual(['120', '90']);
  });

  // Both points are kept as they are now, at 120 and 90. The agent sends them along with its own,
  // and start serves again in the last tempo step.
  const [start, late] = (await tables()).project._!.timelineMap.tempoAutomation;
  await step('deletes a tempo beside the agent', async () => {
    const between = { position: { bar: 2 }, bpm: 140 };
    await asAgent({ cmd: 'setTempo', points: [start, between, late] });
    await expect.poll(() => tempo.allTextContents(), soon).toEqual(['120', '140', '90']);
    // The popup was opened on the mark of 90, which was second then and is third now. The deletion
    // must still hit 90 and not 140, which has taken its place.
    await popup.getByRole('button', { name: '删除' }).click();
    await expect.poll(() => tempo.allTextContents(), soon).toEqual(['120', '140']);
  });

  const isPainted = (element: Locator) =>
    element.evaluate((canvas: HTMLCanvasElement) => {
      // A cleared canvas holds nothing but zero bytes, so a single byte above zero means that
      // something is drawn.
      const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
      return data.some((value) => value > 0);
    });
  const overlay = () => isPainted(page.locator('.mu-lanes canvas:not(.mu-still)').nth(1));
  expect(await overlay()).toBe(false);
  const [trackId] = Object.keys((await tables()).tracks);
  await step('sees where the agent works', async () => {
    await asAgent({ cmd: 'writeBarClip', trackId, startBar: 3, endBar: 4 });
    // The mark goes away by itself, so a short interval keeps the poll from missing the time in
    // which it shows.
    await expect.poll(overlay, { ...soon, interval: 20 }).toBe(true);
    await expect.poll(overlay, soon).toBe(false);
  });

  const files = ['one.wav', 'two.wav'].map((name) => sandbox.path(name));
  for (const file of files)
    writeFileSync(
      file,
      soundFile(3, (second) => 0.6 * Math.sin(second * 2000)),
    );
  const lanes = (await page.locator('.mu-lanes').boundingBox())!;
  // Gives the start tick, the length in seconds and whether the sound follows the tempo. Sorting
  // by start frees the expectations from the order of the table.
  const sounds = async () =>
    Object.values((await tables()).audioClips)
      .map(({ startTick, lengthSamples, source, loopMode }) => [
        startTick,
        lengthSamples / source.sampleRate,
        loopMode?.followTempo ?? false,
      ])
      .sort(([a], [b]) => Number(a) - Number(b));
  await step('drops recordings in', async () => {
    // The first bar takes 2 seconds at 120. The third second fills 1 / 1.71 of the next bar at
    // 140, so the second file starts at the bar line after it, tick 7680.
    await dragFilesTo(page, lanes.x + 10, lanes.y + 2 * ROW, files);
    // At 120 and then 140 beats a minute, three seconds end in the second bar.
    await expect.poll(sounds, soon).toEqual([
      [0, 3, false],
      [2 * 3840, 3, false],
    ]);
  });

  await step('changes the tempo of a cut recording', async () => {
    // What was cut stays in one piece in another tempo, and the user hears of it.
    const [first] = Object.values((await tables()).audioClips).sort((a, b) => a.startTick - b.startTick);
    // Tick 1920 is half of the first bar, one second at 120, so the pieces last 1 and 2 seconds.
    // At 60 a second is one beat of 960 ticks, and the second piece has to move from 1920 to 960
    // to stay joined.
    await asAgent({ cmd: 'splitAudioClip', audioClipId: first.id, atTick: 1920 });
    await page.bringToFront();
    await tempo.first().click();
    await popup.getByLabel('BPM').fill('60');
    await page.keyboard.press('Enter');
    await page.getByText('1 段切开的录音跟着前一段移动了').waitFor(soon);
    await page.keyboard.press('Escape');
    expect((await sounds()).slice(0, 2)).toEqual([
      [0, 1, false],
      [960, 2, false],
    ]);
  });

  await step('leaves no gap between sounds that fill their bars', async () => {
    // Rounded up to a whole sample, a bar at 140 beats a minute ends a little late.
    const bar = soundFile(240 / 140, (second) => 0.6 * Math.sin(second * 2000), 48_000);
    for (const file of files) writeFileSync(file, bar);
    await dragFilesTo(page, lanes.x + lanes.width / 2 + 10, lanes.y + 3 * ROW, files);
    // The first three sounds are the two cut pieces and the second recording from the steps
    // before; only the new ones are looked at.
    const starts = async () => (await sounds()).slice(3).map(([startTick]) => startTick);
    // 240 / 140 seconds at 48,000 samples a second are 82,285.7 samples, rounded up to 82,286. The
    // first sound passes its bar line by less than a sample, and the second must still start
    // there, not a bar later.
    await expect.poll(starts, soon).toEqual([4 * 3840, 5 * 3840]);
  });

  await step('zooms while the agent works', async () => {
    // The user zooms while the agent works.
    await page.bringToFront();
    await page.mouse.move(lanes.x + 1, lanes.y + ROW);
    const picture = () =>
      ruler
        .locator('canvas')
        .first()
        .evaluate((canvas: HTMLCanvasElement) => canvas.toDataURL());
    for (const bar of [5, 6, 7, 8, 9]) {
      await asAgent({ cmd: 'writeBarClip', trackId, startBar: bar, endBar: bar });
      await page.keyboard.down('Control');
      await page.mouse.wheel(0, -9);
      await page.keyboard.up('Control');
      await page.waitForTimeout(70);
      await asAgent({ cmd: 'setMeters', changes: [{ bar: 1, numerator: bar, denominator: 4 }] });
      await page.waitForTimeout(500);
      // Scrolling 7 to the right and 7 back ends where it began, so the ruler must look the same
      // again. A picture left half updated by the zoom or the new meter would show up as a
      // difference.
      const shown = await picture();
      for (const way of [7, -7]) {
        await page.mouse.wheel(way, 0);
        await page.waitForTimeout(100);
      }
      await expect.poll(picture).toBe(shown);
    }
  });

  await step('goes to a tempo out of sight', async () => {
    await asAgent({ cmd: 'setTempo', points: [start, { position: { bar: 9 }, bpm: 80 }] });
    const far = tempo.filter({ hasText: '80' });
    await far.focus();
    const leftOf = async (element: Locator) => (await element.boundingBox())!.x;
    // Focus has to bring the far mark into view. The canvas of the ruler must then still begin
    // where the lanes begin, or its marks would no longer stand above their bars.
    await expect.poll(() => leftOf(ruler.locator('canvas').first())).toBe(lanes.x);
    expect(await leftOf(far)).toBeLessThan(lanes.x + lanes.width);
  });

  await step('loses the graphics process', async () => {
    const marks = ruler.locator('canvas').first();
    const browser = await page.context().browser()!.newBrowserCDPSession();
    browser.send('Browser.crashGpuProcess').catch(() => {});
    // The picture from before the crash would pass the check at once, so a second goes by first.
    await page.waitForTimeout(1000);
    await expect.poll(() => isPainted(marks), soon).toBe(true);
  });
});
