/*
 * Compares the frame times of a scrolling PDF and a panning map in the light and the glass
 * appearance. Wheel events are sent from within the page, one a frame, at a place over each.
 * Rounds are repeated until three in a row ran at the same level of effects, and their medians
 * become the figures, with the light appearance as baseline.
 */
import type { Page } from 'playwright-core';
import { bookWith, openBook } from '../tests/harness/book.ts';
import { closeAll, startApplication } from '../tests/harness/index.ts';
import { book } from '../tests/pdf/documents.ts';
import { median } from './measuring.ts';

const FRAMES = 150;

/** The mean time of a frame while a wheel turns over that place, to and fro. */
const frameTime = (page: Page, x: number) =>
  page.evaluate(
    async ([x, frames]) => {
      const target = document.elementFromPoint(x, 450)!;
      // Finds the outermost scrolling box around the target, as the search goes in document order.
      const scroller = [...document.querySelectorAll('.main *')].find(
        (box) => box.contains(target) && /auto|scroll/.test(getComputedStyle(box).overflowY),
      );
      const mark = document.querySelector(x < 800 ? '.pdf-sheet' : '.map-card')!;
      const top = mark.getBoundingClientRect().top;
      const began = await new Promise<number>(requestAnimationFrame);
      let now = began;
      for (let frame = 0; frame < frames; frame++) {
        // Of 150 frames, 75 go down and 75 up, by 600 pixels each way, so the next round starts
        // from the same place.
        const deltaY = frame < frames / 2 ? 8 : -8;
        const wheel = new WheelEvent('wheel', { deltaY, clientX: x, clientY: 450, bubbles: true, cancelable: true });
        // An event made by a script doesn't scroll by itself. `dispatchEvent` gives false when a
        // handler has cancelled it; otherwise the box is moved here, as the browser would do.
        if (document.elementFromPoint(x, 450)!.dispatchEvent(wheel)) scroller!.scrollBy(0, deltaY);
        now = await new Promise<number>(requestAnimationFrame);
        // Guards against timing a page that stands still, which would give fine figures for no
        // work.
        if (frame === 10 && mark.getBoundingClientRect().top === top) throw new Error('Nothing moves.');
      }
      return (now - began) / frames;
    },
    [x, FRAMES] as const,
  );

async function measure(page: Page, appearance: string) {
  await page.evaluate((id) => localStorage.setItem('kq:appearance', JSON.stringify(id)), appearance);
  await openBook(page, 'book.pdf');
  await page.locator('.pdf-sheet[data-drawn]').first().waitFor();
  const times: Record<'pdf' | 'map', number[]> = { pdf: [], map: [] };
  let level: string | undefined;
  while (times.pdf.length < 3) {
    times.pdf.push(await frameTime(page, 550));
    times.map.push(await frameTime(page, 1150));
    // The first round is dropped in any case, since `before` is still undefined then, so at least
    // four are run.
    const before = level;
    level = await page.evaluate(() => document.documentElement.className.match(/lg-\w+/g)?.at(-1) ?? '');
    // Only the rounds after the governor has settled count.
    if (level !== before) [times.pdf, times.map] = [[], []];
  }
  return { pdf: median(times.pdf), map: median(times.map), level };
}

export default async function* glassBench() {
  try {
    const cards = Array.from({ length: 300 }, (_, at) => ({ title: `Card number ${at}` }));
    const { page } = await startApplication({ files: bookWith({ 'sources/book.pdf': await book(20) }, cards) });
    const [plain, glass] = [await measure(page, 'light'), await measure(page, 'glass')];
    const against = { unit: 'ms', aim: 1.2 };
    yield {
      name: `a frame of a scrolling PDF, at the level ${glass.level}`,
      value: glass.pdf,
      baseline: plain.pdf,
      ...against,
    };
    yield { name: 'a frame of a panning map', value: glass.map, baseline: plain.map, ...against };
  } finally {
    await closeAll();
  }
}
