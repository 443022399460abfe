/*
 * Follows the small live picture of the work screen through the life of the process that streams
 * it. The streamer logs each start as a line of JSON, and a second file tells it how to fail; from
 * the log and the process table the test knows which streamers are alive. Whether the picture is
 * live is judged by its pixels: text typed into a white editor must make it darker. The steps
 * build on each other, from streaming through a killed streamer, screenshots in its place and a
 * fresh start to folding and quitting.
 */
import { execFile } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { createSandbox, startApplication, step } from '../harness/index.ts';
import { isRunning } from '../harness/processes.ts';
import { startPrograms } from '../harness/programs/index.ts';
import { asOnMac } from './as-on-a-mac.ts';

/** How much of the small picture is white. */
const whiteness = (page: Page): Promise<number> =>
  page.locator('.pip img').evaluate(async (image: HTMLImageElement) => {
    const shown = await createImageBitmap(await (await fetch(image.src)).blob());
    const { width, height } = shown;
    const pen = new OffscreenCanvas(width, height).getContext('2d')!;
    pen.drawImage(shown, 0, 0);
    const { data } = pen.getImageData(0, 0, width, height);
    // The data holds four bytes a pixel, and every fourth from the start is red, which stands for
    // the pixel's brightness here. In a picture of 4 by 2 that is 8 values out of 32; two of them
    // above 200 give 0.25.
    return data.filter((value, at) => at % 4 === 0 && value > 200).length / (width * height);
  });

it('shows the work screen whatever becomes of the streamer, and costs nothing when folded', {
  timeout: 170_000,
}, async (test) => {
  const programs = await startPrograms(test, { monitors: true });
  const notes = createSandbox();
  const files = { SCREEN_LOG: notes.path('streamers'), SCREEN_FAILURE: notes.path('failure') };
  const app = await startApplication({ env: { ...programs.env, ...files } });
  const { page } = app;
  // Until the first streamer has started there is no log, which counts as an empty list.
  // Afterwards the list keeps dead streamers too, with the newest last.
  const streamers = (): { pid: number; args: string[] }[] =>
    existsSync(files.SCREEN_LOG)
      ? readFileSync(files.SCREEN_LOG, 'utf8')
          .trim()
          .split('\n')
          .map((line) => JSON.parse(line))
      : [];
  const running = () => streamers().filter(({ pid }) => isRunning(pid));
  // Counts the screenshots taken through the desktop tool. The number stays at 0 as long as
  // streaming works, so it tells which of the two ways feeds the picture.
  const screenshots = () =>
    programs.calls(app.sandbox.path('data/desktop/ad-home')).filter(([command]) => command === 'screenshot').length;
  const windows = async () => (await programs.ask('list-windows')).data as { id: string; pid: number }[];
  await asOnMac(page);
  // Read before the second window and the editor exist, so this is the application's first window.
  // Its pid is needed below to check what the streamer leaves out and to find the editor.
  const [own] = await windows();
  const second = await app.newWindow();
  await asOnMac(second);

  await step('opens the work screen', async () => {
    await page.keyboard.press('Meta+Comma');
    await page.getByRole('button', { name: '电脑操作' }).click();
    await page.getByRole('button', { name: '打开', exact: true }).click();
    await second.locator('.pip img').waitFor();
    // It comes up in the window that was used last, and in another one when that is used.
    expect(await page.locator('.pip').count()).toBe(0);
    await second.close();
    // The system's own focus doesn't reach pages under a test.
    await page.evaluate(() => window.dispatchEvent(new Event('focus')));
    await page.locator('.pip').waitFor();
    await page.getByRole('button', { name: '看画面' }).click();
    // Nothing stands on the work screen yet, so not a single pixel is bright.
    await expect.poll(() => whiteness(page), { timeout: 20_000 }).toBe(0);
    expect(streamers()[0]!.args.join(' ')).toMatch(
      new RegExp(`^--display 2 --fps \\d+ --width 480 --exclude-pid ${own!.pid}$`),
    );
  });

  await programs.open('l3afpad');
  const editor = (await windows()).find(({ pid }) => pid !== own!.pid)!;
  // The work screen begins to the right of the first display, and x 1600 lies on it.
  await programs.ask('move-window', '--window-id', editor.id, '--x=1600', '--y=100');
  await expect.poll(() => whiteness(page)).toBeGreaterThan(0.05);
  const xdotool = (...args: string[]) => promisify(execFile)('xdotool', args, { env: programs.toolEnv });
  // Types and waits for the picture to darken. The comparison starts from a fresh measurement each
  // time, because earlier text stays in the editor: from 0.3 the share has to fall below 0.298.
  async function type(): Promise<void> {
    const before = await whiteness(page);
    // Window ids look like `w-123`, and xdotool wants the bare number.
    await xdotool('windowactivate', '--sync', editor.id.slice(2));
    for (let line = 0; line < 3; line++) {
      await xdotool('type', '--delay', '1', 'M'.repeat(40));
      await xdotool('key', 'Return');
    }
    await expect.poll(() => whiteness(page), { timeout: 10_000 }).toBeLessThan(before - 0.002);
  }
  await step('types in a program', async () => {
    await type();
    // As when the page's line to the main process breaks for a moment.
    await page.evaluate(() => window.kq.desktop!.live({ on: false }));
    await type();
  });

  await step('loses the streamer', async () => {
    // The newest streamer is killed without a chance to clean up. Another has to take over, and no
    // screenshot may have been needed meanwhile.
    process.kill(streamers().at(-1)!.pid, 'SIGKILL');
    await expect.poll(() => running().length).toBe(1);
    await type();
    expect(screenshots()).toBe(0);
  });

  await step('goes on with screenshots', async () => {
    // Written before the kill, so that the replacement already finds it and fails. In the other
    // order a healthy streamer could start first.
    notes.write({ failure: 'stream' });
    process.kill(streamers().at(-1)!.pid, 'SIGKILL');
    await expect.poll(screenshots, { timeout: 15_000 }).toBeGreaterThan(0);
    await type();
    expect(running()).toEqual([]);
  });

  await step('opens the screen anew', async () => {
    // The failure is lifted first; closing and opening the screen then gives streaming another
    // try.
    notes.write({ failure: '' });
    for (const action of ['close', 'open'] as const)
      await page.evaluate((wish) => window.kq.desktop!.screen(wish), action);
    await expect.poll(() => running().length, { timeout: 15_000 }).toBe(1);
    await type();
  });

  await step('folds the picture', async () => {
    const last = running()[0]!.pid;
    await page.getByRole('button', { name: '收成圆点' }).click();
    // Counted after folding and again once the streamer has gone: a folded picture must not fall
    // back on screenshots either.
    const taken = screenshots();
    await expect.poll(() => isRunning(last), { timeout: 30_000, interval: 500 }).toBe(false);
    expect(screenshots()).toBe(taken);
    await page.getByRole('button', { name: '看画面' }).click();
    await expect.poll(() => running().length).toBe(1);
  });

  await step('quits', async () => {
    expect(await app.quit()).toBe(0);
    // Quitting takes the streamers along and removes the work screen, leaving the one real
    // monitor.
    expect([running(), await programs.monitors()]).toEqual([[], 1]);
  });
});
