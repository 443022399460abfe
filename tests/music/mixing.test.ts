/*
 * Mixes a two-track song through the mixer's own controls and compares exported audio before,
 * during and after. A second client of the engine writes the notes, reads strips and history, and
 * asks for the exports, while the page is worked with the mouse and keyboard. The first export and
 * the length of the history at that moment are the baseline for all that follows: undoing goes
 * back to that length, and the last export must equal the first byte for byte. The bus test comes
 * after the undo so that its commands don't disturb that comparison.
 */
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { HistoryItem, ProjectSnapshot } from '@lumivane/core/music';
import type { Locator, Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { askEngine, openBeside, startMusic, step } from '../harness/index.ts';

/** The root of the mean power of a stretch of a 32-bit file, in seconds. */
function power(samples: Float32Array, from: number, to: number): number {
  // Counts 96,000 values to the second, so 0.1 to 0.5 covers the values from 9,600 up to 48,000. A
  // stretch beyond the end of the file is empty and gives NaN, which makes a comparison fail
  // instead of passing unnoticed.
  const part = samples.subarray(from * 96_000, to * 96_000);
  return Math.sqrt(part.reduce((sum, sample) => sum + sample * sample, 0) / part.length);
}

/**
 * Starts from the middle of the handle, so dx and dy are distances from there, with a positive dy
 * going down. The handle has to be visible, or it has no box to measure.
 */
async function drag(page: Page, handle: Locator, dx: number, dy: number): Promise<void> {
  const { x, y, width, height } = (await handle.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2 + dx, y + height / 2 + dy, { steps: 4 });
  await page.mouse.up();
}

it('mixes a song by hand: what is exported changes with it, and undo brings all of it back', async () => {
  await using app = await startMusic();
  const { page } = app;
  const { other, path, project } = await openBeside(app);
  // Adds the project to each request, so the callers below give only what differs.
  const ask = <T>(method: string, params: object = {}) => askEngine<T>(other, method, { project, ...params });
  const strips = async () => (await ask<ProjectSnapshot>('project.snapshot')).tables.strips;
  const history = async () => (await ask<{ items: HistoryItem[] }>('project.history')).items;
  const heard = async () => {
    const file = join(dirname(path), 'mix.wav');
    const written = await ask<{ path: string }>('export.mix', { path: file, options: { bitDepth: '32f' } });
    // The samples start after 58 bytes. Copying them first matters: a subarray still shares the
    // buffer of the whole file, so its .buffer would begin with the header, while the copy's holds
    // the samples alone.
    return new Float32Array(Uint8Array.from(readFileSync(written.path).subarray(58)).buffer);
  };

  const note = { onsetTickInBar: 0, durationTicks: 960 };
  const part = (id: string, name: string, midiPitch: number) => [
    { cmd: 'addTrack', track: { id, name, kind: 'instrument', instrument: { engine: 'synth', program: 16 } } },
    {
      cmd: 'writeBarClip',
      trackId: id,
      startBar: 1,
      endBar: 1,
      bars: [{ barNumber: 1, notes: [{ ...note, midiPitch }] }],
    },
  ];
  // The two notes lie far apart on purpose. Pitch 40 is about 82 Hz and pitch 76 about 659 Hz, so
  // a low-pass filter can take nearly all of one track without touching the other.
  await ask('project.transact', { commands: [...part('low', '低音', 40), ...part('high', '高音', 76)] });
  const asWritten = await heard();
  // The history also holds the steps that built the song, so undoing must stop at this length and
  // not at zero.
  const steps = (await history()).length;

  await page.getByText('混音台', { exact: true }).click();
  await drag(page, page.locator('.mu-panel-editors .mu-resize-row'), 0, -200);
  const low = page.locator('[data-strip=low]');
  const high = page.locator('[data-strip=high]');

  await step('only listens while held', async () => {
    // What is selected in the song stays when a key is meant for the mixer.
    await page.locator('.mu-lanes').click({ position: { x: 60, y: 30 } });
    await low.getByRole('button', { name: '低音', exact: true }).click();
    // With the mixer pressed last, Backspace must not delete what is selected in the lanes. A
    // deletion would add to the history, which is compared at the end of this step.
    await page.keyboard.press('Backspace');

    // Held, it is only listened to.
    const listen = low.getByRole('button', { name: '按住只听 低音' });
    await listen.hover();
    await page.mouse.down();
    await page.waitForTimeout(100);
    await page.mouse.up();
    expect(await history()).toHaveLength(steps);
  });

  await step('sends to a new bus', async () => {
    await page.getByRole('button', { name: '总线', exact: true }).click();
    await page.getByLabel('种类').selectOption('reverb');
    await page.getByLabel('名字').fill('大厅');
    await page.getByRole('button', { name: '新建', exact: true }).click();
    await low.getByRole('button', { name: '加发送' }).click();
    await page.getByRole('menuitem', { name: '大厅' }).click();
    await drag(page, low.getByRole('slider', { name: '发送到 大厅' }), 60, 0);
    await expect.poll(async () => (await strips()).low!.sends![0]!.levelDb).toBeGreaterThan(-12);
  });

  await step('adds an effect', async () => {
    await high.getByRole('button', { name: '加效果' }).click();
    await page.getByRole('menuitem', { name: '低通滤波' }).click();
    // Waits until the new effect is the latest thing to undo before it is opened and changed.
    await expect.poll(() => page.locator('.tb-undo').getAttribute('title')).toContain('撤销：加效果');
    await high.getByRole('button', { name: '低通滤波', exact: true }).click();
    const frequency = page.getByLabel('频率 (Hz)');
    await frequency.fill('60');
    await frequency.press('Enter');
    await expect.poll(async () => (await strips()).high!.inserts).toMatchObject([{ node: { freq: 60 } }]);
    await page.keyboard.press('Escape');
  });

  await step('moves a fader', async () => {
    const fader = low.getByRole('slider', { name: '低音 音量' });
    await drag(page, fader, 0, 60);
    await expect.poll(async () => (await strips()).low!.faderDb).toBeLessThan(-6);
    await fader.dblclick();
    await expect.poll(async () => (await strips()).low!.faderDb).toBe(0);
    // A held key is one step, and none of its movement is lost.
    const before = (await history()).length;
    // Ten presses bring the fader from 0 to -1, so each is worth 0.1 dB, and a lost one would
    // leave it at -0.9. All ten together may add only one item to the history.
    for (let press = 0; press < 10; press++) await page.keyboard.press('ArrowDown');
    await expect.poll(async () => (await strips()).low!.faderDb).toBe(-1);
    expect(await history()).toHaveLength(before + 1);
  });

  await step('exports what was mixed', async () => {
    const mixed = await heard();
    // The hall still sounds when the notes have ended, and little is left of what the filter takes.
    expect(power(mixed, 1, 1.5)).toBeGreaterThan(10 * power(asWritten, 1, 1.5));
    await low.getByRole('button', { name: '静音' }).click();
    await expect.poll(async () => (await strips()).low!.mute).toBe(true);
    // With the low track muted only the high one is left, and its filter at 60 Hz lies far below
    // its note of about 659 Hz. What remains must be under a tenth of the level first exported.
    expect(power(await heard(), 0.1, 0.5)).toBeLessThan(power(asWritten, 0.1, 0.5) / 10);
    await low.getByRole('button', { name: '静音' }).click();
    await low.getByRole('button', { name: '独奏' }).click();
    await page.getByRole('button', { name: '取消全部独奏' }).click();
    // The strip may carry no solo value at all, which counts as off.
    await expect.poll(async () => (await strips()).low!.solo ?? false).toBe(false);
    const arm = low.getByRole('button', { name: '录音准备' });
    // Pressing twice arms the track and disarms it again, so the step leaves it as it was.
    for (const isOn of ['true', 'false']) {
      await arm.click();
      await expect.poll(() => arm.getAttribute('aria-pressed')).toBe(isOn);
    }
  });

  await step('undoes all of it', async () => {
    const undone = async () => (await history()).filter((item) => !item.undone).length;
    // Undoes one step at a time and waits for the engine's history to show it before the next key
    // press. It ends when only the steps that wrote the song still stand.
    for (let left = await undone(); left > steps; left--) {
      await page.keyboard.press('Control+z');
      await expect.poll(undone).toBe(left - 1);
    }
    // Compares bytes and not loudness, so a setting left even slightly off shows up. This relies
    // on the engine exporting the same song the same way twice.
    expect(Buffer.from((await heard()).buffer).equals(Buffer.from(asWritten.buffer))).toBe(true);
  });

  await step('offers no bus that leads back', async () => {
    // No strip is offered a bus that leads to it, also when that was settled elsewhere.
    const bus = (id: string) => ({ cmd: 'addBus', id, name: id, kind: 'send' });
    await ask('project.transact', { commands: [bus('hall'), bus('room')] });
    const offered = page.locator('[data-strip=room]').getByLabel('输出到').getByRole('option', { name: 'hall' });
    await expect.poll(() => offered.isEnabled()).toBe(true);
    // Goes to the engine directly and not through the page. Once hall flows into room, sending
    // room to hall would close a circle, so that choice has to become disabled in the open mixer.
    await ask('project.transact', { commands: [{ cmd: 'setStrip', stripId: 'hall', output: { bus: 'room' } }] });
    await expect.poll(() => offered.isEnabled()).toBe(false);
  });
}, 120_000);
