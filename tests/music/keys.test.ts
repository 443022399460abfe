/*
 * Checks that a key acts on whatever was pressed last, be it notes in the piano roll, a control, a
 * panel head or a clip. The song is built through a second client of the engine, and the same
 * client reads back its tables and its history, so results are judged by what the song holds and
 * not by what is drawn. The steps share one song: each leaves three clips with six notes behind,
 * and the next one counts from there.
 */
import type { HistoryItem, ProjectSnapshot } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { askEngine, openBeside, startMusic, step } from '../harness/index.ts';

const soon = { timeout: 10_000 };

it('gives each key to what was pressed last, and makes one step of a held one', async () => {
  await using app = await startMusic();
  const { page } = app;
  const { other, project } = await openBeside(app);
  const tables = async () => (await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project })).tables;
  const count = async () => {
    const { clips, notes } = await tables();
    return [Object.keys(clips).length, Object.keys(notes).length];
  };
  // Undone items stay in the history list, so they are left out to count only the steps that still
  // stand.
  const steps = async () => {
    const { items } = await askEngine<{ items: HistoryItem[] }>(other, 'project.history', { project });
    return items.filter(({ undone }) => !undone).length;
  };
  // Gives pitch 60 at tick 0 and pitch 62 at tick 1920. Each clip gets both, so three clips hold
  // six notes.
  const notes = [60, 62].map((midiPitch, at) => ({ onsetTickInBar: at * 1920, durationTicks: 1900, midiPitch }));
  const clip = (bar: number) => ({
    cmd: 'writeBarClip',
    trackId: 'keys',
    startBar: bar,
    endBar: bar,
    bars: [{ barNumber: bar, notes }],
  });
  const track = { id: 'keys', name: 'Keys', kind: 'instrument' };
  const commands = [{ cmd: 'addTrack', track }, clip(1), clip(2), clip(3)];
  await askEngine(other, 'project.transact', { project, commands });
  await page.bringToFront();
  await page.getByRole('option', { name: /^Keys，3/ }).waitFor();

  const lanes = (await page.locator('.mu-lanes').boundingBox())!;
  // Takes the lanes to be eight bars wide. clipAt(3) then lands 2.5 bars from the left edge, in
  // the middle of bar 3; a different zoom at the start would make the clicks miss.
  const bar = lanes.width / 8;
  const roll = page.locator('.mu-roll-body');
  const clipAt = (at: number) => [lanes.x + (at - 0.5) * bar, lanes.y + 40] as const;
  const firstNote = () =>
    roll.evaluate((body) => (body as HTMLElement & { describe(): { tick: number }[] }).describe()[0]?.tick);

  await step('opens two clips', async () => {
    // The roll goes from the opened clip to the one that is chosen next, and "all" are the notes of that one.
    await page.mouse.dblclick(...clipAt(1));
    await expect.poll(firstNote, soon).toBe(0);
    await page.mouse.click(...clipAt(3));
    // The notes of the first clip start at ticks 0 and 1920, so a first note beyond 3000 can only
    // belong to another clip.
    await expect.poll(firstNote, soon).toBeGreaterThan(3000);
    await roll.focus();
    await page.keyboard.press('Control+a');
    await page.getByText('选中 2 个音符').waitFor();
  });

  await step('holds an arrow key', async () => {
    const before = await steps();
    // Pressing down again without letting go is what a held key sends. Eight repeats lift the
    // upper note from 62 to 70, yet the history may grow by one only.
    for (let repeat = 0; repeat < 8; repeat++) {
      await page.keyboard.down('ArrowUp');
      await page.waitForTimeout(40);
    }
    await page.keyboard.up('ArrowUp');
    const highest = async () =>
      Math.max(...Object.values((await tables()).notes).map(({ midiPitch = 0 }) => midiPitch));
    await expect.poll(highest, soon).toBe(70);
    expect(await steps()).toBe(before + 1);
  });

  await step('presses keys elsewhere', async () => {
    // Notes and a clip are chosen, but something else was pressed last.
    const volume = page.getByRole('slider', { name: /^音量/ }).first();
    const level = Number(await volume.inputValue());
    await volume.focus();
    await page.keyboard.press('ArrowLeft');
    await expect.poll(async () => Number(await volume.inputValue())).toBeLessThan(level);
    await page.getByRole('button', { name: '检查器' }).first().click();
    // In each of these places the keys could delete, select or copy if they still went to the
    // notes or the clip chosen before. The counts after the loop show that none of them did.
    for (const place of ['.mu-th-volume', '.mu-panel-inspector .mu-panel-head', '.mu-panel-editors .mu-panel-head']) {
      await page.locator(place).first().click();
      for (const key of ['Delete', 'Backspace', 'Control+a', 'r']) await page.keyboard.press(key);
      expect(await page.evaluate(() => String(getSelection()))).toBe('');
    }
    expect(await count()).toEqual([3, 6]);
  });

  await step('plays notes with the keyboard', async () => {
    // Between the keys that play notes lie R, which would copy the clip, and Q.
    await page.mouse.click(...clipAt(3));
    await page.getByRole('button', { name: /^音乐打字/ }).click();
    // Clicking the clip again makes it the last thing pressed, so R would copy it here if the
    // typing mode didn't hold the key back.
    await page.mouse.click(...clipAt(3));
    for (const key of ['a', 'r', 'q', 'n']) await page.keyboard.press(key);
    await page.getByRole('button', { name: /^音乐打字/ }).click();
    expect(await count()).toEqual([3, 6]);
  });

  await step('copies and deletes a clip', async () => {
    await page.mouse.click(...clipAt(3));
    await page.keyboard.press('r');
    // The copy brings its two notes along: 3 clips become 4 and 6 notes become 8. Deleting then
    // has to take away exactly as much.
    await expect.poll(count, soon).toEqual([4, 8]);
    await page.keyboard.press('Delete');
    await expect.poll(count, soon).toEqual([3, 6]);
  });
});
