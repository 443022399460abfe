/*
 * Follows one recording through the whole workshop: it is sliced, made into an instrument, used as
 * a reference, found again in a loop folder, and its slices end up as a motif. All steps share one
 * project, and each counts on the tracks and clips left by those before, so their order matters.
 * The pointer and the buttons do the work in the page, while a second client reads the tables to
 * see what came of it. Two values are handed on: the first audio clip, and the box of the lanes
 * once the library is open.
 */
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ProjectSnapshot } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { askEngine, dragFilesTo, openBeside, soundFile, startMusic, step } from '../harness/index.ts';

/**
 * For results that wait on work in the engine, which can take longer than the usual limits.
 */
const soon = { timeout: 30_000 };

it('makes instruments of a dropped recording, holds the mix against a reference, and finds more to place', async () => {
  await using app = await startMusic();
  const { page, sandbox } = app;
  const { other, project } = await openBeside(app);
  const tables = async () => (await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project })).tables;
  const tracks = async () => Object.values((await tables()).tracks);

  // Four plucked notes, half a second apart.
  const recording = sandbox.path('plucks.wav');
  // A 440 Hz sine whose loudness starts anew every half second. By the end of each half it has
  // decayed to exp(-6), about 0.25 percent, so the next onset stands out clearly for the slicer.
  const pluck = (second: number) => 0.7 * Math.sin(second * 440 * 2 * Math.PI) * Math.exp(-12 * (second % 0.5));
  writeFileSync(recording, soundFile(2, pluck, 44_100));
  const lanes = (await page.locator('.mu-lanes').boundingBox())!;
  await dragFilesTo(page, lanes.x + 10, lanes.y + 20, [recording]);
  await expect.poll(async () => (await tracks()).length, soon).toBe(1);

  const original = await step('slices the recording', async () => {
    await page.getByRole('button', { name: '切片', exact: true }).click();
    await page.getByText('4 片').waitFor(soon);
    const cuts = page.getByRole('region', { name: '切片点' });
    await cuts.focus();
    // Adds a cut and removes it again, so the count goes from 4 to 5 and back, and the instrument
    // is made from the four slices found at first.
    await page.keyboard.press('a');
    await page.getByText('5 片').waitFor();
    await page.keyboard.press('Delete');
    await page.getByText('4 片').waitFor();
    await page.getByLabel('逐片伸缩').check();
    await page.getByRole('button', { name: '生成切片乐器' }).click();
    await expect.poll(async () => (await tracks()).length, soon).toBe(2);
    // Kept so that later steps can tell whether the clip was changed and which track it lies on.
    const [original] = Object.values((await tables()).audioClips);
    const sliced = (await tracks()).find(({ kind }) => kind === 'instrument')!;
    // Each half-second slice has to come out as about one beat. A zone without a length counts as
    // 0 and fails the comparison.
    expect(sliced.instrument?.sampler?.zones.map(({ beats }) => Math.round(beats ?? 0))).toEqual([1, 1, 1, 1]);
    expect(Object.values((await tables()).notes)).toHaveLength(4);
    return original;
  });

  await step('makes an instrument of the clip', async () => {
    // Dragged onto the sampler, the clip stays where it is in the song.
    await page.getByRole('group', { name: '编辑器' }).getByRole('button', { name: '采样器' }).click();
    // Picks up the audio clip near its left end. The button is let go only over the sampler, whose
    // box is measured in the middle of the drag.
    await page.mouse.move(lanes.x + 15, lanes.y + 30);
    await page.mouse.down();
    const sampler = page.getByRole('region', { name: '快速采样器' });
    const box = (await sampler.boundingBox())!;
    await page.mouse.move(lanes.x + 300, box.y + 60, { steps: 12 });
    await page.mouse.up();
    // The root note is found from the sound: 440 Hz is MIDI note 69.
    await expect.poll(() => sampler.getByLabel('根音').inputValue(), soon).toBe('69');
    await sampler.getByRole('button', { name: '生成乐器' }).click();
    await expect.poll(async () => (await tracks()).length, soon).toBe(3);
    // Comparing the full rows shows that the clip was neither moved nor removed, nor joined by a
    // second one.
    expect(Object.values((await tables()).audioClips)).toEqual([original]);
  });

  await step('compares with a reference', async () => {
    // Only the slices are left to be heard.
    const commands = [{ cmd: 'setStrip', stripId: original.trackId, mute: true }];
    await askEngine(other, 'project.transact', { project, commands, actor: 'human' });
    await page.getByRole('button', { name: '参考曲', exact: true }).click();
    const references = page.getByRole('region', { name: '参考曲', exact: true });
    const place = (await references.boundingBox())!;
    await dragFilesTo(page, place.x + 100, place.y + 80, [recording]);
    await references.getByRole('button', { name: '和混音比较' }).click(soon);
    const loudness = references.getByRole('row', { name: /整合响度/ });
    await loudness.waitFor({ timeout: 60_000 });
    const [mix, reference] = await loudness.getByRole('cell').allTextContents();
    // Loudness against full scale is negative. An empty cell would become 0 and a text NaN, and
    // both fail this check too, so it also proves that numbers are shown.
    expect(Number(mix)).toBeLessThan(0);
    expect(Number(reference)).toBeLessThan(0);
    await references.getByRole('button', { name: '参考曲 A/B' }).click();
    // The reference is being listened to when it is removed. The engine must then fall back to the
    // mix by itself, which the poll below looks for.
    await references.getByRole('button', { name: '参考曲 A/B', pressed: true }).waitFor(soon);
    await references.getByRole('button', { name: '移除参考曲' }).click();
    await references.getByText('把做好的歌拖到这里').waitFor();
    const heard = () => askEngine<{ listening: string }>(other, 'transport.referenceAb', { project });
    await expect.poll(async () => (await heard()).listening, soon).toBe('mix');
  });

  const moved = await step('places a loop from a folder', async () => {
    await page.getByRole('button', { name: '资源库', exact: true }).click();
    await page.getByRole('button', { name: '循环素材', exact: true }).click();
    const loops = page.getByRole('region', { name: '循环素材' });
    const folder = sandbox.path('my samples');
    mkdirSync(folder);
    copyFileSync(recording, join(folder, 'plucks.wav'));
    // Has to be written before the click, as it holds the answer that the folder dialog will give:
    // one answer, with one path in it.
    sandbox.write({ 'answers.json': JSON.stringify([[folder]]) });
    await loops.getByRole('button', { name: '添加素材文件夹…' }).click();
    await loops.getByRole('option', { name: /plucks/ }).waitFor(soon);
    // Takes the folder out of the library again, so that dropping the same folder below is tested
    // from an empty list.
    await loops.locator('.mu-loops-folders button').click();
    await loops.getByRole('option', { name: /plucks/ }).waitFor({ state: 'detached' });
    const panel = (await loops.boundingBox())!;
    await dragFilesTo(page, panel.x + 50, panel.y + 100, [folder]);
    const loop = loops.getByRole('option', { name: /plucks/ });
    await loop.getByRole('button', { name: '试听' }).click(soon);
    await loop.locator('[data-state=playing]').waitFor(soon);
    const row = (await loop.boundingBox())!;
    // Measured anew with the library open, since the box taken at the start may no longer fit. The
    // motif step uses this one as well.
    const moved = (await page.locator('.mu-lanes').boundingBox())!;
    await page.mouse.move(row.x + 60, row.y + 8);
    await page.mouse.down();
    await page.mouse.move(moved.x + moved.width / 2, moved.y + 25, { steps: 8 });
    await page.mouse.up();
    const sounds = async () => Object.values((await tables()).audioClips);
    await expect.poll(async () => (await sounds()).length, soon).toBe(2);
    // The loop is dropped 25 pixels down, within the first row, so it must join the original
    // clip's track and not make one of its own.
    expect((await sounds()).every(({ trackId }) => trackId === original.trackId)).toBe(true);
    return moved;
  });
  // A locator is looked up at each use, so this one serves whichever dialog is open in the steps
  // below.
  const dialog = page.getByRole('dialog');

  await step('analyses the audio', async () => {
    await page.getByRole('button', { name: '工程菜单' }).click();
    await page.getByRole('menuitem', { name: '分析音频…' }).click();
    await dialog.getByRole('button', { name: '分析', exact: true }).click();
    await dialog.getByText('BPM').waitFor({ timeout: 60_000 });
    await page.keyboard.press('Escape');
  });

  await step('places a transition', async () => {
    await page.getByRole('button', { name: '工程菜单' }).click();
    await page.getByRole('menuitem', { name: '过渡音效…' }).click();
    await dialog.getByRole('button', { name: '单个小节' }).click();
    await dialog.getByRole('button', { name: '铺过渡' }).click();
    await dialog.getByText('已铺 1 处').waitFor({ timeout: 60_000 });
    await dialog.getByRole('button', { name: '删过渡音效' }).click();
    // Deleting must leave no transition behind in the project, not merely clear the list in the
    // dialog.
    await expect.poll(async () => Object.keys((await tables()).fxTransitions), soon).toEqual([]);
    await page.keyboard.press('Escape');
  });

  await step('places a motif', async () => {
    // Rows are taken to be 56 pixels high, so this lands 30 pixels into the second one, where the
    // sliced instrument has its clip.
    await page.mouse.dblclick(moved.x + 20, moved.y + 56 + 30);
    await page.locator('.mu-roll-body').waitFor(soon);
    await page.keyboard.press('Control+a');
    await page.getByRole('button', { name: '工程菜单' }).click();
    await page.getByRole('menuitem', { name: '动机…' }).click();
    // These are the four notes that the slicing wrote, one for each slice.
    await dialog.getByText('4 个音').waitFor();
    await dialog.getByRole('button', { name: '注册' }).click();
    await page.getByRole('button', { name: '动机', exact: true }).click();
    const motif = page.getByRole('button', { name: /^动机 1/ });
    await motif.click();
    await page.getByRole('button', { name: '添加变换' }).click();
    await page.getByRole('menuitem', { name: '按音级移调' }).click();
    const idea = (await motif.boundingBox())!;
    await page.mouse.move(idea.x + 10, idea.y + 10);
    await page.mouse.down();
    // Lets go 280 pixels down, beyond the 168 that three rows take up, so the motif isn't dropped
    // on one of those tracks.
    await page.mouse.move(moved.x + moved.width * 0.6, moved.y + 56 * 5, { steps: 8 });
    await page.mouse.up();
    // The clip table also holds ordinary clips; the ones placed from a motif are known by their
    // motifRef. Until one exists the poll gets undefined and tries again.
    const placed = async () => Object.values((await tables()).clips).filter(({ motifRef }) => motifRef);
    await expect
      .poll(async () => (await placed())[0]?.motifRef, soon)
      .toMatchObject({
        motifId: '动机 1',
        transforms: [{ op: 'transpose_diatonic', steps: 2 }],
      });
  });
}, 240_000);
