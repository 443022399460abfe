/*
 * Times how a page shows a deck of a hundred slides, against opening a plain text plus reading and
 * unzipping the same file. Each round opens two equal decks, with the text in between, and then
 * reloads the page. So the cold deck is the first one after a load, and the warm one finds what
 * the first has left in the page.
 */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { closeAll } from '../tests/harness/index.ts';
import { openSource, startWith } from '../tests/office/steps.ts';
import { longDeck } from '../tests/slides/decks.ts';
import { median, middlePair, timeToPlainText } from './measuring.ts';

/**
 * Also handed into the page as count, because a function that runs there can't see the constants
 * of this module.
 */
const SLIDES = 100;
const ROUNDS = 9;
/**
 * Pasted into the script that runs in the page, where it defines the global fflate. After a reload
 * the first timing includes running this source and the second one doesn't, which matches cold and
 * warm.
 */
const unzipper = readFileSync(new URL('../node_modules/fflate/umd/index.js', import.meta.url), 'utf8');

const TEXT = 'Something else to read.';

/** From the click on a deck to the frame with its first slide, and the longest frame from there until all are shown. */
const timeReader = (page: Page, name: string) =>
  page
    .locator('.sidebar')
    .getByText(name)
    .evaluate(async (row: HTMLElement, count) => {
      const frame = () => new Promise(requestAnimationFrame).then(() => performance.now());
      const shown = () => document.querySelectorAll('.pptx-slide').length;
      // Taken before the click, so that whatever the click does at once is counted as well.
      const start = performance.now();
      row.click();
      let last = start;
      while (shown() === 0) last = await frame();
      const first = last - start;
      let pause = 0;
      // Starts from the frame that showed the first slide. If that frame already shows all of
      // them, the pause stays 0.
      while (shown() < count) {
        const before = last;
        last = await frame();
        pause = Math.max(pause, last - before);
      }
      return { first, pause };
    }, SLIDES);

/** Reading and unzipping the file. */
const timeUnzipping = (page: Page, name: string) =>
  page.evaluate<number>(`(async () => {
    const start = performance.now();
    const reading = kq.fs.readBinary('Books/sources/${name}.pptx');
    if (!self.fflate) { ${unzipper} }
    fflate.unzipSync(await reading);
    return performance.now() - start;
  })()`);

export default async function* measure() {
  try {
    // Two files, since a deck that was converted once is kept.
    const deck = longDeck(SLIDES);
    const { page } = await startWith({ 'about.txt': TEXT, 'cold.pptx': deck, 'warm.pptx': deck });
    await openSource(page, 'about');
    // The second of waiting comes after the time is taken: it separates the next timing from work
    // still going on, and isn't part of the result.
    const leave = async () => {
      const time = await timeToPlainText(page, 'about', TEXT);
      await page.waitForTimeout(1000);
      return time;
    };
    const rounds: { state: string; first: number; pause: number; bare: number }[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      await leave();
      for (const state of ['cold', 'warm']) {
        const reader = await timeReader(page, state);
        const text = await leave();
        rounds.push({ state, ...reader, bare: text + (await timeUnzipping(page, state)) });
      }
      await page.reload();
    }
    for (const state of ['cold', 'warm']) {
      yield {
        name: `first of ${SLIDES} slides, both ${state}`,
        ...middlePair(rounds.filter((one) => one.state === state).map(({ first, bare }) => [first, bare])),
        unit: 'ms',
        aim: 1.5,
      };
    }
    const pause = median(rounds.map((one) => one.pause));
    yield {
      name: 'longest frame while the other slides arrive, against 100 ms',
      value: pause,
      baseline: 100,
      unit: 'ms',
      aim: 1,
    };
  } finally {
    // Runs too when a round fails, or when the caller stops taking results early.
    await closeAll();
  }
}
