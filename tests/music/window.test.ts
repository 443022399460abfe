import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { musicEngineOf, startApplication } from '../harness/index.ts';

const titleOf = (page: Page) => page.getByLabel('工程标题');

async function rename(page: Page, title: string): Promise<void> {
  await titleOf(page).fill(title);
  await titleOf(page).press('Enter');
}

const toMusic = (page: Page) => page.getByRole('button', { name: '音乐', exact: true }).click();

it('shows one song in two windows, which go on with it when the engine dies', async () => {
  const app = await startApplication({ env: { KQ_MUSIC_NULL_AUDIO: '1' } });
  const one = app.page;
  await one.evaluate(() => localStorage.setItem('kq:music-on', 'true'));
  await one.reload();
  await toMusic(one);
  await one.getByRole('button', { name: '新建工程' }).click();
  await rename(one, '雨');

  const other = await app.newWindow();
  // It goes on with the song that was open last.
  await toMusic(other);
  await rename(other, '夜雨');
  await expect.poll(() => titleOf(one).inputValue()).toBe('夜雨');

  const playsAt = () => one.locator('.mu-place output').textContent();
  await one.getByRole('button', { name: /^播放/ }).click();
  await expect.poll(playsAt).not.toBe('1.1');
  // So long the engine may wait before it saves.
  await one.waitForTimeout(1500);
  process.kill(musicEngineOf(app.process.pid!), 'SIGKILL');
  await one.getByRole('button', { name: '撤销', disabled: true }).waitFor();
  await one.getByRole('button', { name: '撤销' }).click();
  for (const page of [one, other]) await expect.poll(() => titleOf(page).inputValue()).toBe('雨');
  await one.getByRole('button', { name: /^播放/ }).click();
  await expect.poll(playsAt).not.toBe('1.1');
});
