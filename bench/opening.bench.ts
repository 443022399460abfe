/*
 * Times the way from starting the application to an opened collection, then a quick search in the
 * same running application. The sandbox is filled before the clock starts, so making the library
 * does not count.
 */
import { startApplication } from '../tests/harness/index.ts';
import { sandboxWithSets } from './libraries.ts';
import { starter, timed } from './measuring.ts';

const SETS = 1000;

/** What somebody waits for who comes back to a library of 100,000 cards. */
export default async function* measure() {
  const sandbox = sandboxWithSets(SETS);
  const started = performance.now();
  await using app = await startApplication({ sandbox, language: 'en', main: starter });
  const { page } = app;
  await page.locator('main [data-key="Set 100"]').click();
  await page.getByText('Notes of many years').first().waitFor();
  yield {
    name: 'from the start to a collection of 100,000 cards',
    value: performance.now() - started,
    unit: 'ms',
    aim: 5000,
  };

  // An empty answer throws, so that finding nothing quickly never passes for a figure.
  const search = (set: string) =>
    timed(() =>
      page.evaluate(async (within) => {
        const { hits } = await window.kq.semantic.search('Card 42 of', { quick: true, set: within });
        if (hits.length === 0) throw new Error('Nothing was found');
      }, set),
    );
  yield { name: 'the first search inside another collection', value: await search('Set 700'), unit: 'ms', aim: 1000 };
}
