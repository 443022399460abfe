import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { startMusic } from '../harness/index.ts';

const soon = { timeout: 20_000 };

async function drag(page: Page, from: [x: number, y: number], to: [x: number, y: number]) {
  const box = (await page.locator('.mu-lanes').boundingBox())!;
  await page.mouse.move(box.x + from[0], box.y + from[1]);
  await page.mouse.down();
  await page.mouse.move(box.x + to[0], box.y + to[1], { steps: 5 });
  await page.mouse.up();
}

it('makes a track with a clip, plays it and takes the clip back', async () => {
  await using app = await startMusic();
  const { page } = app;
  await page.getByRole('button', { name: '加轨道' }).click();
  await page.getByRole('menuitem', { name: '贝斯' }).click();
  await page.getByRole('option', { name: '贝斯', selected: true }).waitFor();
  await drag(page, [20, 30], [300, 30]);
  const place = page.locator('.mu-place output');
  await page.getByRole('option', { name: '贝斯，1 个片段' }).waitFor();
  await page.keyboard.press('Space');
  await expect.poll(() => place.textContent(), soon).toMatch(/^[2-9]\./);
  await page.keyboard.press('Space');
  await page.keyboard.press('Control+z');
  await page.getByText('撤销了：新建片段').waitFor();
  await page.getByRole('option', { name: '贝斯，0 个片段' }).waitFor();
});
