import { setTimeout as sleep } from 'node:timers/promises';
import { type Sandbox, startApplication } from '../tests/harness/index.ts';
import { sandboxWithSets } from './libraries.ts';
import { median, starter, timeToText, watchAgain } from './measuring.ts';

/** So often does the memory have to be the same before all is read, and what needn't stay has gone. */
const CALM = 4;
/** More than the first reading keeps, which begins where the shelf does. */
const IN_MEMORY = 300;
const OPENED = [1, 2, 3, 4, 5, 6, 7];

/** In milliseconds, how long a hand needs at least from a collection's edge to the click. */
const RESTING = 100;

/**
 * What a window holds of a library that it has read, in MB, and how many milliseconds a collection then takes to open
 * that comes after the `first` ones on the shelf: clicked as soon as the pointer is there, and when it has `rested`.
 */
async function windowOn(sandbox: Sandbox, first = 0): Promise<{ memory: number; opening: number; rested: number }> {
  await using app = await startApplication({ sandbox, language: 'en', main: starter });
  // A debugger is told every byte that the window reads.
  await app.page.context().browser()!.close();
  const page = await watchAgain(app);
  const devtools = await page.context().newCDPSession(page);
  const used = async () => {
    await devtools.send('HeapProfiler.collectGarbage');
    const held = await devtools.send('Runtime.getHeapUsage');
    return (held.usedSize + held.embedderHeapUsedSize + held.backingStorageSize) / 1e6;
  };
  let memory = await used();
  for (let calm = 0; calm < CALM; ) {
    await sleep(5000);
    const now = await used();
    calm = Math.abs(now - memory) < 2 ? calm + 1 : 0;
    memory = now;
  }
  const opening = async (from: number, rest: number) => {
    const times: number[] = [];
    for (const at of OPENED) {
      const set = page.locator('main [data-drop-set]').nth(from + at);
      await set.scrollIntoViewIfNeeded();
      const tile = set.locator('[data-key]').first();
      if (rest > 0) await tile.hover();
      await sleep(rest);
      times.push(await timeToText(page, () => tile.click(), 'main', 'Notes of many years'));
      await page.locator('.tb-back').click();
    }
    return median(times);
  };
  return { memory, opening: await opening(first, 0), rested: await opening(first && first + OPENED.length, RESTING) };
}

/** A window on a library of ten years, beside one on a small library, of which it holds everything. */
export default async function* measure() {
  const small = await windowOn(sandboxWithSets(8));
  const large = await windowOn(sandboxWithSets(1000), IN_MEMORY);
  yield { name: 'a window holds of 100,000 cards', value: large.memory - small.memory, unit: 'MB', aim: 150 };
  yield {
    name: 'one of their collections opens, against one in memory',
    value: large.opening,
    baseline: small.opening,
    unit: 'ms',
    aim: 1.5,
  };
  yield {
    name: 'the same when the pointer has rested on it for a moment',
    value: large.rested,
    baseline: small.rested,
    unit: 'ms',
    aim: 1.5,
  };
}
