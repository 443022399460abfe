import { setTimeout as sleep } from 'node:timers/promises';
import { type Sandbox, startApplication } from '../tests/harness/index.ts';
import { sandboxWithSets } from './libraries.ts';
import { median, starter, timeToText, watchAgain } from './measuring.ts';

/** So often does the memory have to be the same before all is read, and what needn't stay has gone. */
const CALM = 4;
/** More than the first reading keeps, which begins where the shelf does. */
const IN_MEMORY = 300;
const OPENED = [1, 2, 3, 4, 5, 6, 7];

/**
 * What a window holds of a library that it has read, in MB, and how many milliseconds a collection then takes to open
 * that comes after the `first` ones on the shelf.
 */
async function windowOn(sandbox: Sandbox, first = 0): Promise<{ memory: number; opening: number }> {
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
  const times: number[] = [];
  for (const at of OPENED) {
    const set = page.locator('main [data-drop-set]').nth(first + at);
    await set.scrollIntoViewIfNeeded();
    times.push(await timeToText(page, () => set.locator('[data-key]').first().click(), 'main', 'Notes of many years'));
    await page.locator('.tb-back').click();
  }
  return { memory, opening: median(times) };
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
}
