/*
 * Measures how many milliseconds pass between frames of the work screen, first as they are sent
 * and then as the page draws them. The helper programs start first because their environment, with
 * the path of a count file added, goes into the application. Both counts are read before and after
 * the same ten seconds, so frames from the start-up don't matter. Whatever fails on the way, the
 * cleanup at the end still runs.
 */
import { statSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { asOnMac } from '../tests/computer-use/as-on-a-mac.ts';
import { closeAll, createSandbox, startApplication } from '../tests/harness/index.ts';
import { startPrograms } from '../tests/harness/programs/index.ts';
import { orSkip } from './measuring.ts';

const SECONDS = 10;

export default async function* measure() {
  try {
    const programs = await startPrograms(orSkip, { monitors: true });
    const SCREEN_COUNT = createSandbox().path('frames');
    const { page } = await startApplication({ env: { ...programs.env, SCREEN_COUNT } });
    await asOnMac(page);
    await page.evaluate(() => window.kq.desktop!.screen('open'));
    await page.locator('.pip img').waitFor();
    const shown = await page.evaluateHandle(() => {
      const count = { frames: 0 };
      const isPicture = (target: EventTarget | null) => (target as Element).matches?.('.pip img');
      // A `load` event doesn't bubble, so the listener on the document hears it only in the
      // capture phase.
      document.addEventListener(
        'load',
        ({ target }) => isPicture(target) && requestAnimationFrame(() => count.frames++),
        true,
      );
      return count;
    });
    // Until the streamer has its pace.
    await sleep(2000);
    // The size of the file is taken as the number of frames, so each one must add exactly one
    // byte.
    const counts = async () => ({
      sent: statSync(SCREEN_COUNT).size,
      drawn: await shown.evaluate((count) => count.frames),
    });
    const before = await counts();
    await sleep(SECONDS * 1000);
    const after = await counts();
    const [sent, drawn] = [after.sent - before.sent, after.drawn - before.drawn];
    // With 150 frames this gives 10000 / 150, about 66.7 ms. With none it gives 10000 ms, not a
    // division by zero.
    const frame = (count: number) => (SECONDS * 1000) / Math.max(1, count);
    yield { name: 'a frame of the work screen sent at 15 a second', value: frame(sent), unit: 'ms', aim: 70 };
    // 0.95 of them at least.
    yield {
      name: 'the same until the small picture shows one',
      value: frame(drawn),
      baseline: frame(sent),
      unit: 'ms',
      aim: 1.05,
    };
  } finally {
    await closeAll();
  }
}
