/*
 * Measures how a window copes with long documents: how much memory stays after many were opened,
 * and how long its thread stops while single ones are opened, scrolled or copied. All sources are
 * generated and written to one shelf before the application starts. The memory part runs first and
 * the stops follow in the same window. Stops come from trace events of the whole browser, memory
 * from the page's own heap figures after garbage collection.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { setMetaToJson } from '@lumivane/core/formats';
import { strToU8, zipSync } from 'fflate';
import type { CDPSession, Page } from 'playwright-core';
import { closeAll, createSandbox, type Files, startApplication } from '../tests/harness/index.ts';

const created = '2026-01-05T09:30:00.000Z';

const FORMULAS = 1900;
/**
 * Stands last in the notes, so that finding it at the end of the page shows that the whole text
 * has been laid out.
 */
const END = 'The end of the notes.';

/** A term's notes, of some 100 kB. */
function lectureNotes(): string {
  let text = '# Analysis\n\n';
  // Each turn writes four formulas, three within the sentence and one on its own, so steps of 4
  // make the total come to FORMULAS. A heading comes with every tenth turn: n = 40 begins week 2.
  for (let n = 0; n < FORMULAS; n += 4) {
    if (n % 40 === 0) text += `## Week ${n / 40 + 1}\n\n`;
    text += `Let $x_{${n}} \\in \\mathbb{R}^{n}$ and $f_{${n}}(x) = \\frac{a_{${n}}}{1 + x^2}$ be given, with $\\sum_{k=1}^{${n}} a_k < \\infty$.\n\n`;
    text += `$$\\int_0^{${n}} \\frac{\\sqrt{1 + t^2}}{t + ${n}} \\, dt \\le \\left( \\sum_{k} |a_k|^2 \\right)^{1/2}$$\n\n`;
  }
  return text + END;
}

/**
 * The sentence with its blank line has 74 characters, and 14,000 of them make about 1 MB.
 */
const novel = (name: string): string =>
  `# ${name}\n\n${'Salt water sinks while it cools, and *fog* lies on the river until noon.\n\n'.repeat(14_000)}`;

const lines = (count: number, line: (n: number) => string) =>
  Array.from({ length: count }, (_, n) => line(n)).join('\n');
const handbook = () =>
  `<main>${lines(20_000, (n) => `<p>Step ${n} with <a href="#x">a link</a> and <b>bold</b> words.</p>`)}</main>`;
const program = () => lines(30_000, (n) => `export const step${n} = (count: number) => count + ${n};`);

/** Pictures of 9 MB, in the form that takes the least work to make. */
function picture(seed: number): Uint8Array {
  // 866 × 866 pixels of 4 bytes are about 3 MB, so the three pictures of one book make the 9 MB.
  const side = 866;
  // A bitmap needs no encoder: 14 bytes of file header and 40 of picture header, then the raw
  // pixels.
  const bytes = new Uint8Array(54 + side * side * 4);
  const view = new DataView(bytes.buffer);
  // The seed shifts all pixels, so no two pictures have the same bytes. The product stays below 2
  // ** 53, where numbers are still exact, so a small seed is not rounded away.
  for (let at = 54; at < bytes.length; at += 4) view.setUint32(at, (at * 2_654_435_761 + seed) >>> 0);
  bytes.set(strToU8('BM'));
  // The header's numbers are little-endian, hence the last argument here and below.
  view.setUint32(2, bytes.length, true);
  view.setUint32(10, 54, true);
  view.setUint32(14, 40, true);
  view.setInt32(18, side, true);
  view.setInt32(22, side, true);
  view.setUint16(26, 1, true);
  view.setUint16(28, 32, true);
  return bytes;
}

function book(name: string, number: number): Uint8Array {
  const chapters = [0, 1, 2];
  const items = chapters.map(
    (n) => `<item id="c${n}" href="c${n}.xhtml" media-type="application/xhtml+xml"/>
      <item id="p${n}" href="p${n}.bmp" media-type="image/bmp"/>`,
  );
  const files: Record<string, Uint8Array> = {
    'META-INF/container.xml': strToU8('<container><rootfiles><rootfile full-path="b.opf"/></rootfiles></container>'),
    'b.opf':
      strToU8(`<package xmlns:dc="http://purl.org/dc/elements/1.1/"><metadata><dc:title>${name}</dc:title></metadata>
      <manifest>${items.join('')}</manifest><spine>${chapters.map((n) => `<itemref idref="c${n}"/>`).join('')}</spine></package>`),
  };
  for (const n of chapters) {
    files[`c${n}.xhtml`] = strToU8(`<html><body><h1>${name}, ${n}</h1><img src="p${n}.bmp"/></body></html>`);
    // Book 0 takes the seeds 0 to 2, book 1 takes 3 to 5, and so on, so no picture is shared
    // between books.
    files[`p${n}.bmp`] = picture(3 * number + n);
  }
  // Level 0 stores the files without compressing them, which saves time on 9 MB a book.
  return zipSync(files, { level: 0 });
}

/**
 * Counting from 100 gives all names the same length. With "Text 1" and "Text 10", a search for the
 * first would match both.
 */
const names = (kind: string, count: number) => Array.from({ length: count }, (_, n) => `${kind} ${n + 100}`);
const texts = names('Text', 40);
const books = names('Book', 16);

const openSource = (page: Page, name: string) => page.locator('.sidebar').getByText(name).first().click();

/** The longest stretch in which the window's thread worked on one thing, in milliseconds of its processor time. */
async function longestTask(devtools: CDPSession, work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  // Every call has its own maximum, so several measurements can share one session. The times come
  // in microseconds: 250,000 are 250 ms.
  devtools.on('Tracing.dataCollected', ({ value }) => {
    const events = value as unknown as { name: string; pid: number; tid: number; tdur?: number }[];
    // Where a thread's number equals that of its process, it is the main thread; tasks of other
    // threads are left out.
    for (const { name, pid, tid, tdur = 0 } of events)
      if (name === 'RunTask' && pid === tid) longest = Math.max(longest, tdur / 1000);
  });
  const includedCategories = ['disabled-by-default-devtools.timeline'];
  await devtools.send('Tracing.start', { transferMode: 'ReportEvents', traceConfig: { includedCategories } });
  await work();
  // Listening starts before the end is asked for, or the event could be missed. The last data
  // arrives before it, so the maximum is final afterwards.
  const complete = new Promise((done) => devtools.once('Tracing.tracingComplete', done));
  await devtools.send('Tracing.end');
  await complete;
  return longest;
}

/** Megabytes that the window holds in scripts, elements and buffers, after what nobody needs has been collected. */
async function memoryOf(page: Page): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  // One collection can let go of things that only a later one is able to free, so it is repeated
  // with pauses.
  for (let round = 0; round < 3; round++) {
    await devtools.send('HeapProfiler.collectGarbage');
    await sleep(500);
  }
  const held = await devtools.send('Runtime.getHeapUsage');
  await devtools.detach();
  return (held.usedSize + held.embedderHeapUsedSize + held.backingStorageSize) / 1e6;
}

async function* opening(page: Page) {
  const devtools = await page.context().browser()!.newBrowserCDPSession();
  // Looking for a text in all of the page would stop it by itself.
  const open = async () => {
    await openSource(page, 'notes');
    // Looks only at the last element of the document, which keeps the check itself cheap.
    await page.waitForFunction(
      (end) => document.querySelector('.doc-section > :last-child')?.textContent.trimEnd().endsWith(end),
      END,
    );
    // Work that goes on after the end has appeared belongs to the opening too, so the trace runs a
    // little longer.
    await sleep(1500);
  };
  yield {
    name: `notes with ${FORMULAS} formulas are opened: the longest stop of the window`,
    value: await longestTask(devtools, open),
    unit: 'ms',
    aim: 200,
  };
  // Leaves the notes at their end, so that opening them again has a last page to return to. The
  // short file in between takes them off the screen.
  await page.locator('.doc-view').evaluate((view) => view.scrollTo(0, view.scrollHeight));
  await sleep(1500);
  await openSource(page, 'about');
  await page.getByText('Something else.').waitFor();
  yield {
    name: 'somebody comes back to their last page: the longest stop',
    value: await longestTask(devtools, open),
    unit: 'ms',
    aim: 200,
  };
  const copyAll = async () => {
    await page.keyboard.press('Control+a');
    await page.waitForTimeout(500);
    await page.keyboard.press('Control+c');
    await sleep(1000);
  };
  yield {
    name: 'all of them is selected and copied',
    value: await longestTask(devtools, copyAll),
    unit: 'ms',
    aim: 500,
  };
  for (const [name, what] of [
    ['handbook', 'a saved page of 20,000 paragraphs'],
    ['program', 'a source file of 30,000 lines'],
  ] as const)
    yield {
      name: `${what} is opened and scrolled: the longest stop`,
      value: await longestTask(devtools, async () => {
        await openSource(page, name);
        await sleep(3000);
        await page.locator('.doc-view').evaluate(async (view) => {
          for (let step = 1; step <= 10; step++) {
            // The height is read anew at each step, so the tenth one reaches the bottom even if
            // the page has grown meanwhile.
            view.scrollTo(0, (view.scrollHeight * step) / 10);
            await new Promise((shown) => setTimeout(shown, 50));
          }
        });
      }),
      unit: 'ms',
      aim: 150,
    };
  await devtools.detach();
}

async function* keeping(page: Page) {
  await openSource(page, 'about');
  await page.getByText('Something else.').waitFor();
  // The same short file and the same wait precede both readings, so their difference is what the
  // opened documents left behind.
  await sleep(11_000);
  const before = await memoryOf(page);
  for (const name of [...texts, ...books]) {
    await openSource(page, name);
    // Waits for the document's own heading, so that each one has really been shown before the next
    // is opened.
    await page.locator('.doc-section h1', { hasText: name }).first().waitFor();
    await page.waitForTimeout(300);
  }
  await openSource(page, 'about');
  await page.getByText('Something else.').waitFor();
  await sleep(11_000);
  yield {
    name: `${texts.length} texts of 1 MB and ${books.length} e-books with pictures were opened: what stays in the window`,
    value: (await memoryOf(page)) - before,
    unit: 'MB',
    aim: 100,
  };
}

export default async function* measure() {
  try {
    const sources: Files = {
      'notes.md': lectureNotes(),
      'handbook.html': handbook(),
      'program.ts': program(),
      'about.txt': 'Something else.',
    };
    for (const name of texts) sources[`${name}.md`] = novel(name);
    for (const [number, name] of books.entries()) sources[`${name}.epub`] = book(name, number);
    const sandbox = createSandbox();
    sandbox.write({ 'data/Library/Shelf/.set.json': setMetaToJson({ name: 'Shelf', created, opened: created }) });
    for (const [name, content] of Object.entries(sources))
      sandbox.write({ [`data/Library/Shelf/sources/${name}`]: content });
    await using app = await startApplication({ sandbox, language: 'en' });
    await app.page.setViewportSize({ width: 1400, height: 800 });
    await app.page.locator('main').getByText('Shelf', { exact: true }).first().click();
    // Opening and collecting can take far longer than the usual limit, and a timeout would end the
    // whole run.
    app.page.setDefaultTimeout(300_000);
    await openSource(app.page, 'about');
    // Goes first, because the large pages of the other part could already weigh on the reading
    // taken before.
    yield* keeping(app.page);
    yield* opening(app.page);
  } finally {
    await closeAll();
  }
}
