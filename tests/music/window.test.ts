/*
 * Checks that two windows on one song stay alike and that a canvas follows the pixel density of
 * the display. In the first test each window changes something and the other is polled until it
 * shows it. Then the engine process is killed right after a rename, and undoing that rename proves
 * that both the song and its history came back.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { musicEngineOf, showMusic, startMusic } from '../harness/index.ts';

const soon = { timeout: 30_000 };
const titleOf = (page: Page) => page.getByLabel('工程标题');

async function rename(page: Page, title: string): Promise<void> {
  await titleOf(page).fill(title);
  await titleOf(page).press('Enter');
}

it('shows one song in two windows, which go on with it when the engine dies', async () => {
  const app = await startMusic();
  const one = app.page;
  await rename(one, '雨');
  // Dragging along this strip marks a loop and switches it on, which is why 循环 counts as pressed
  // below without a click on its button.
  const { x, y, height } = (await one.locator('.mu-rl-loop').boundingBox())!;
  await one.mouse.move(x + 100, y + height / 2);
  await one.mouse.down();
  await one.mouse.move(x + 400, y + height / 2, { steps: 5 });
  await one.mouse.up();
  const switches = (page: Page) =>
    Promise.all(
      ['循环', '节拍器'].map((name) => page.getByRole('button', { name, exact: true }).getAttribute('aria-pressed')),
    );
  await one.getByRole('button', { name: '节拍器' }).click();

  const other = await app.newWindow();
  // It goes on with the song that was open last.
  await showMusic(other);
  await expect.poll(() => switches(other), soon).toEqual(['true', 'true']);
  // The first window made these changes itself, so it is read without polling.
  expect(await switches(one)).toEqual(['true', 'true']);
  await other.getByRole('button', { name: '节拍器' }).click();
  await expect.poll(() => switches(one), soon).toEqual(['true', 'false']);
  await rename(other, '夜雨');
  await expect.poll(() => titleOf(one).inputValue(), soon).toBe('夜雨');

  const playsAt = () => one.locator('.mu-place output').textContent();
  await one.getByRole('button', { name: /^播放/ }).click();
  await expect.poll(playsAt, soon).not.toBe('1.1');
  await rename(other, '夜里的雨');
  await expect.poll(() => titleOf(one).inputValue(), soon).toBe('夜里的雨');
  // Before it was saved.
  process.kill(musicEngineOf(app.process.pid!), 'SIGKILL');
  // The disabled button shows that the page has noticed the loss. Without this wait the click
  // could hit the button as it was before; now it waits until the button is enabled again.
  await one.getByRole('button', { name: '撤销', disabled: true }).waitFor();
  await one.getByRole('button', { name: '撤销' }).click();
  for (const page of [one, other]) {
    // Undo leads from 夜里的雨 to 夜雨, so the unsaved rename had survived too. Had it been lost, the
    // title would now be an older one.
    await expect.poll(() => titleOf(page).inputValue(), soon).toBe('夜雨');
    expect(await switches(page)).toEqual(['true', 'false']);
  }
  await expect.poll(playsAt, soon).not.toBe('1.1');
});

it('draws a song as sharply as the display shows it to which the window moves', async () => {
  await using app = await startMusic();
  const content = app.page.locator('.mu-lanes > canvas').first();
  // Pixels drawn per CSS pixel: 1 on a plain display, 2 on one twice as dense.
  const density = () => content.evaluate((canvas: HTMLCanvasElement) => canvas.width / canvas.clientWidth);
  expect(await density()).toBeCloseTo(1, 1);
  const devtools = await app.page.context().newCDPSession(app.page);
  // A width and height of 0 leave the window size alone, so the density is all that changes.
  const display = { width: 0, height: 0, mobile: false, deviceScaleFactor: 2 };
  await devtools.send('Emulation.setDeviceMetricsOverride', display);
  await expect.poll(density, soon).toBeCloseTo(2, 1);
});
