import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Application, type Sandbox, startApplication } from '../tests/harness/index.ts';
import { sandboxWithSets } from './libraries.ts';
import { inWindowAlone, starter } from './measuring.ts';

const SETS = 1000;
const CARDS = 100_000;
const STOP = 'Set 0/.written';

/** Runs in the window: searches until all is read, and goes on asking until the index is on the disk. */
async function whileIndexing(stop: string) {
  const { semantic, fs } = window.kq;
  let longestWait = 0;
  const searching = (async () => {
    while ((await semantic.search('thought', { quick: true })).partial)
      await new Promise((done) => setTimeout(done, 400));
  })();
  while ((await fs.readText(stop)) === null) {
    const start = performance.now();
    await fs.readText('Set 0/.set.json');
    longestWait = Math.max(longestWait, performance.now() - start);
    await new Promise((done) => setTimeout(done, 10));
  }
  await searching;
  return longestWait;
}

/** Runs in the window. */
async function firstSearch(query: string) {
  const start = performance.now();
  const { hits } = await window.kq.semantic.search(query, { quick: true });
  const time = performance.now() - start;
  if (!hits[0]?.item.title.includes('Card 77')) throw new Error('It was not found');
  return time;
}

/** Resolves when the index that outlasts the application knows all cards. */
async function written({ data }: Sandbox): Promise<void> {
  const folder = join(data, 'semantic/cache/words');
  for (;;) {
    await sleep(1000);
    const name = existsSync(folder) && readdirSync(folder).find((file) => file.endsWith('.db'));
    if (!name) continue;
    using database = new DatabaseSync(join(folder, name), { readOnly: true });
    if (Number(database.prepare('select count(*) as count from files').get()!.count) === CARDS) return;
  }
}

async function start(sandbox: Sandbox): Promise<Application> {
  const app = await startApplication({ sandbox, language: 'en', main: starter });
  await app.page.locator('main').getByText('Set 0', { exact: true }).first().waitFor({ timeout: 120_000 });
  return app;
}

/** What somebody waits for who searches a library of ten years. */
export default async function* measure() {
  const sandbox = sandboxWithSets(SETS);
  {
    await using app = await start(sandbox);
    const stop = written(sandbox).then(() => writeFileSync(join(sandbox.library, STOP), ''));
    const wait = await inWindowAlone<number>(app, 'Set 0', `(${whileIndexing})(${JSON.stringify(STOP)})`);
    await stop;
    yield { name: 'the longest wait of a request while 100,000 cards are indexed', value: wait, unit: 'ms', aim: 50 };
  }
  await using app = await start(sandbox);
  const time = await inWindowAlone<number>(app, 'Set 0', `(${firstSearch})('Card 77 of Set 5')`);
  yield { name: 'the first search of them after a start', value: time, unit: 'ms', aim: 1000 };
}
