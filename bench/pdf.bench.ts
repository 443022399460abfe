/*
 * Compares how long the reader takes to show the first page of a long PDF with pdf.js drawing it
 * on a bare canvas. Every round measures both twice, first cold and then warm, and a reload
 * separates the rounds. The reader goes first each time, because the renderer needs the width of
 * its page. The files of pdf.js are copied next to the pages for this and removed in the end.
 */
import { cpSync, rmSync } from 'node:fs';
import { setMetaToJson } from '@lumivane/core/formats';
import type { Page } from 'playwright-core';
import { closeAll, startApplication } from '../tests/harness/index.ts';
import { book } from '../tests/pdf/documents.ts';
import { middlePair, timeToPlainText } from './measuring.ts';

const TEXT = 'Something else to read.';
/** The bare renderer must come from the pages' own origin. */
const bare = new URL('../dist/pages/bare/', import.meta.url);
/** Milliseconds after which the reader has a worker waiting, and has measured the other pages. */
const REST = 2500;

/** From the click on the book to its first page, in the reader. */
const timeReader = (page: Page) =>
  page
    .locator('.sidebar')
    .getByText('book')
    .evaluate(async (row: HTMLElement) => {
      // The clock starts in the page, so finding the row from outside does not count.
      const start = performance.now();
      row.click();
      while (!document.querySelector('.pdf-sheet[data-drawn]')) await new Promise(requestAnimationFrame);
      // The width goes to timeRenderer, which scales its page to it, so that both draw at the same
      // size.
      return { time: performance.now() - start, width: document.querySelector('.pdf-page')!.clientWidth };
    });

/** The same with nothing but the renderer and a canvas. Like the reader, it leaves a worker waiting for the next time. */
const timeRenderer = (page: Page, width: number) =>
  page.evaluate<number>(`(async () => {
    const start = performance.now();
    const reading = kq.fs.readBinary('Books/sources/book.pdf');
    const { getDocument, GlobalWorkerOptions, PDFWorker } = await import('/bare/pdf.min.mjs');
    GlobalWorkerOptions.workerSrc = '/bare/pdf.worker.min.mjs';
    const worker = window.waiting ?? new PDFWorker();
    const task = getDocument({ data: await reading, worker });
    const first = await (await task.promise).getPage(1);
    const viewport = first.getViewport({ scale: ${width} / first.getViewport({ scale: 1 }).width });
    const canvas = Object.assign(document.createElement('canvas'), { width: viewport.width, height: viewport.height });
    document.body.append(canvas);
    await first.render({ canvas, viewport }).promise;
    const time = performance.now() - start;
    canvas.remove();
    await task.destroy();
    worker.destroy();
    window.waiting = new PDFWorker();
    return time;
  })()`);

export default async function* measure() {
  try {
    for (const name of ['pdf.min.mjs', 'pdf.worker.min.mjs'])
      cpSync(new URL(`../node_modules/pdfjs-dist/build/${name}`, import.meta.url), new URL(name, bare));
    const created = new Date().toISOString();
    const { page } = await startApplication({
      files: {
        'data/Library/Books/.set.json': setMetaToJson({ name: 'Books', created, opened: created }),
        'data/Library/Books/sources/about.txt': TEXT,
        'data/Library/Books/sources/book.pdf': await book(500),
      },
    });
    await page.locator('main').getByText('Books', { exact: true }).click();
    const leaveBook = async () => {
      const time = await timeToPlainText(page, 'about', TEXT);
      await page.waitForTimeout(REST);
      return time;
    };
    const rounds: Record<'cold' | 'warm', { reader: number; renderer: number }>[] = [];
    for (let round = 0; round < 5; round++) {
      const both = async () => {
        // Something else has to be open first, or the page already drawn would end the reader's
        // wait at once.
        await leaveBook();
        const { time, width } = await timeReader(page);
        const text = await leaveBook();
        // The renderer alone does not change what the application shows, so the time to open a
        // plain text is added: 20 ms for the text and 180 for the page make 200.
        return { reader: time, renderer: text + (await timeRenderer(page, width)) };
      };
      // The order matters: the warm half relies on the modules and the waiting worker that the
      // cold half leaves behind.
      rounds.push({ cold: await both(), warm: await both() });
      // Drops the loaded modules and window.waiting, which makes the next round begin cold.
      await page.reload();
    }
    for (const state of ['cold', 'warm'] as const) {
      const middle = middlePair(rounds.map((round) => [round[state].reader, round[state].renderer]));
      const name = `first page of 500, both ${state}`;
      yield { name, ...middle, unit: 'ms', aim: 1.3 };
    }
  } finally {
    // With force a missing folder is no error, so closeAll still runs if the copying failed.
    rmSync(bare, { recursive: true, force: true });
    await closeAll();
  }
}
