import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { type Application, type Sandbox, startApplication } from '../tests/harness/index.ts';
import { sandboxWithSets } from './libraries.ts';
import { inWindowAlone, probe, starter } from './measuring.ts';

const SETS = 1000;
const CARDS = 100_000;

/** Runs in the window, which has all the cards to read first: so long it would hear of no answer. */
async function firstSearch(query: string) {
  for (let calm = 0; calm < 20; ) {
    const before = performance.now();
    await new Promise((done) => setTimeout(done, 50));
    calm = performance.now() - before < 80 ? calm + 1 : 0;
  }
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

async function start(sandbox: Sandbox, main: string): Promise<Application> {
  const app = await startApplication({ sandbox, language: 'en', main });
  await app.page.locator('main').getByText('Set 0', { exact: true }).first().waitFor({ timeout: 120_000 });
  return app;
}

/** What somebody waits for who searches a library of ten years. */
export default async function* measure() {
  const sandbox = sandboxWithSets(SETS);
  {
    await using app = await start(sandbox, fileURLToPath(new URL('probed-main.ts', import.meta.url)));
    const search = () => app.page.evaluate(() => window.kq.semantic.search('thought', { quick: true }));
    // From its sources, the application first translates those of the search.
    await search();
    await probe(app);
    while ((await search()).partial) await sleep(400);
    await written(sandbox);
    const { work } = await probe(app);
    yield {
      name: 'the longest stall of the main process while 100,000 cards are indexed',
      value: work,
      unit: 'ms',
      aim: 50,
    };
  }
  await using app = await start(sandbox, starter);
  const time = await inWindowAlone<number>(app, 'Set 0', `(${firstSearch})('Card 77 of Set 5')`);
  yield { name: 'the first search of them after a start', value: time, unit: 'ms', aim: 1000 };
}
