import { spawnSync } from 'node:child_process';
import type { Page } from 'playwright-core';
import { type Application, type ApplicationOptions, startApplication } from './application.ts';

/** The real application in music mode, with the real engine but no sound card. A new song is open unless `song` is false. */
export async function startMusic({
  song = true,
  ...options
}: ApplicationOptions & { song?: boolean } = {}): Promise<Application> {
  const app = await startApplication({ ...options, env: { KQ_MUSIC_NULL_AUDIO: '1', ...options.env } });
  await showMusic(app.page);
  if (song) await newSong(app.page);
  return app;
}

/** Switches music on in a window, and shows it. */
export async function showMusic(page: Page): Promise<void> {
  await page.evaluate(() => localStorage.setItem('kq:music-on', 'true'));
  await page.reload();
  // The mode is offered once the main process has told of its engine.
  await page.getByText(/^(音乐|Music)$/).click();
  const begin = page.locator('.mu-empty-actions, .mu-title');
  const retry = page.locator('.mu-failure button');
  await begin.or(retry).first().waitFor();
  // On a busy machine the engine may start too late for the window's patience.
  while (!(await begin.isVisible())) {
    await retry.click();
    await begin.or(retry).first().waitFor();
  }
}

/** Makes a song from the start of music mode. */
export async function newSong(page: Page): Promise<void> {
  await page.locator('.mu-empty-actions .btn.p').click();
  await page.locator('.mu-transport .mu-title').waitFor();
}

/** The engine's process of an application; its title is its command line. */
export function musicEngineOf(application: number): number {
  const { stdout } = spawnSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' });
  const found = new RegExp(`^ *(\\d+) +${application} +Lumivane Music Engine`, 'm').exec(stdout);
  return Number(found?.[1]);
}
