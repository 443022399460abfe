/*
 * Goes through a first session with the pointer: add a drum track, draw a clip, fill it with
 * notes, play it, look at the mixer, name the song and start again. The steps build on one
 * another: the song keeps playing from the Space key until the meters are checked, and the restart
 * has to bring back the title and the clip.
 */
import { expect, it } from 'vitest';
import { startMusic } from '../harness/index.ts';

const soon = { timeout: 20_000 };

it('makes a beat with the pointer alone, plays it after any click, and goes on with it at the next start', async () => {
  const app = await startMusic();
  const { page } = app;
  await page.getByRole('button', { name: '加轨道' }).click();
  await page.getByRole('menuitem', { name: '鼓', exact: true }).click();
  const lanes = (await page.locator('.mu-lanes').boundingBox())!;
  await page.mouse.move(lanes.x + 5, lanes.y + 25);
  await page.mouse.down();
  // Draws the clip by dragging over a tenth of the lanes.
  await page.mouse.move(lanes.x + lanes.width * 0.1, lanes.y + 25, { steps: 5 });
  await page.mouse.up();
  await page.getByText('先在轨道上画一个片段').waitFor({ state: 'detached' });

  // Eight quick double clicks, each while the song may still take the one before.
  const { x, y, width } = (await page.locator('.mu-roll-notes').boundingBox())!;
  // The steps divide the width less 12 pixels at either side: at 824 wide, the clicks are 100
  // apart. The fixed height keeps them on one row.
  for (let eighth = 0; eighth < 8; eighth++) await page.mouse.dblclick(x + 12 + (eighth * (width - 24)) / 8, y + 70);
  // Selects everything anew at each call, so that notes arriving late are counted too.
  const selected = async () => {
    await page.keyboard.press('Control+a');
    return page.locator('.mu-roll-count').textContent();
  };
  await expect.poll(selected, soon).toBe('选中 8 个音符');

  // The button that was clicked keeps the focus, but Space is for playing.
  const solo = page.getByRole('button', { name: '独奏', exact: true }).first();
  await solo.click();
  await page.keyboard.press('Space');
  await expect.poll(() => page.locator('.mu-place output').textContent(), soon).not.toBe('1.1');
  // Had Space gone to the focused button, it would have been switched off again.
  expect(await solo.getAttribute('aria-pressed')).toBe('true');

  // Both playheads run on, and follow each jump.
  const lines = page.locator('.mu-playhead, .mu-roll-playhead');
  const places = () => lines.evaluateAll((all) => all.map((line) => line.getBoundingClientRect().x));
  const before = await places();
  await expect.poll(async () => (await places()).every((x, i) => x > before[i]! + 5), soon).toBe(true);

  // The meters move in a mixer that opens while it plays.
  await page.getByRole('button', { name: '回到开头' }).click();
  await page.getByText('混音台', { exact: true }).click();
  const isGreen = () =>
    page
      .locator('canvas.mu-mx-cv')
      .last()
      .evaluate((canvas: HTMLCanvasElement) => {
        const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
        // Pixels are four bytes, red, green, blue and alpha, so index 1 of each is green. It has
        // to exceed red by more than 25 and blue by more than 15: (40, 90, 60) counts, a grey does
        // not.
        return data.some((green, at) => at % 4 === 1 && green - data[at - 1]! > 25 && green - data[at + 1]! > 15);
      });
  await expect.poll(isGreen, { ...soon, interval: 50 }).toBe(true);

  await page.getByLabel('工程标题').fill('节拍');
  await page.keyboard.press('Enter');
  // The song is not opened by hand after the restart; its title has to appear by itself.
  await using next = await app.restart();
  await expect.poll(() => next.page.getByLabel('工程标题').inputValue(), soon).toBe('节拍');
  await next.page.getByRole('option', { name: '鼓，1 个片段' }).waitFor();
}, 120_000);
