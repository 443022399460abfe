/*
 * Drives the PDF reader in a browser and checks what a person gets from it: excerpts, marks,
 * search hits, contents and the reading place. Each test hands PDF bytes to `read` and gets a page
 * with the app in it; the shared browser serves to make some of the documents. Input goes in by
 * mouse, keyboard and buttons. Results come back from the DOM, from CSS highlights and from the
 * app's state under `window.shown`. Effects may show late, so a check often polls or follows a
 * wait for some element.
 */
import type { Browser, Page } from 'playwright-core';
import { beforeAll, expect, it, vi } from 'vitest';
import { plainBrowser } from '../harness/index.ts';
import { book, column, essay, leaflet, manual, oddFont, paper, scan } from './documents.ts';
import { read } from './read.ts';
import { type Box, boxOf, select } from './text.ts';

// Documents are made and printed on the way, which takes its time on a busy machine.
vi.setConfig({ testTimeout: 120_000 });

let browser: Browser;
beforeAll(async () => {
  browser = await plainBrowser();
});

/**
 * Reads the excerpts once, without waiting, and needs an open vault. A card may be saved some time
 * after a click, so callers first wait for its mark or poll this.
 */
const cards = (page: Page) =>
  page.evaluate(() =>
    window.shown.app
      .getState()
      .vault!.allCards()
      .filter(({ kind }) => kind === 'excerpt'),
  );
/**
 * The browser stops at the end of the document, so a huge offset such as 1e6 means the very
 * bottom.
 */
const scrollTo = (page: Page, top: number) =>
  page.locator('.pdf-view').evaluate((view, offset) => view.scrollTo(0, offset), top);

/** The page and the share of its height that lie at a height of the view. */
const placeAt = (page: Page, below: number) =>
  page.evaluate((y) => {
    const top = (document.querySelector('.pdf-view') as Element).getBoundingClientRect().top + y;
    for (const slice of document.querySelectorAll<HTMLElement>('.pdf-slice')) {
      const box = slice.getBoundingClientRect();
      // Half way down page 321 gives 321.5. The number depends on neither zoom nor window size, so
      // places can be compared across both.
      if (box.top <= top && box.bottom >= top) return Number(slice.dataset.page) + (top - box.top) / box.height;
    }
    // No page lies at that height, as between two pages or before any is laid out. Pages count
    // from 1, so 0 can't be mistaken for a place.
    return 0;
  }, below);

it('makes a card of just the text that was meant, and leads both ways', async () => {
  const page = await read({ 'paper.pdf': await paper(browser) });
  const from = 'Sentence 3 on memory';
  const text = await select(page, from, 'Sentence 5 on memory');
  // The selection may break where lines of the page end, so white space is evened out before the
  // order of the sentences is compared.
  expect(text.replace(/\s+/g, ' ')).toMatch(/^Sentence 3 on memory .* Sentence 4 on memory .* Sentence 5 on memory$/);
  expect(text).not.toContain('margins');
  await page.getByRole('button', { name: '蓝' }).click();
  const mark = page.locator('.pdf-mark').first();
  await mark.waitFor();
  const [card] = await cards(page);
  expect(card).toMatchObject({ color: 'blue', source: 'sources/paper.pdf', anchor: { type: 'pdf', page: 1 } });
  expect(card?.excerpt).not.toContain('\n');

  // Two steps in and three out end below the starting size, so the mark has to follow the words
  // both ways, within 2 pixels each time.
  for (const name of ['放大', '放大', '缩小', '缩小', '缩小']) {
    await page.getByRole('button', { name }).click();
    const [marked, words] = [await mark.boundingBox(), await boxOf(page, from)];
    expect(Math.abs(marked!.x - words.x)).toBeLessThan(2);
    expect(Math.abs(marked!.y - words.y)).toBeLessThan(2);
  }

  const { x, y } = (await mark.boundingBox()) as Box;
  await page.mouse.click(x + 20, y + 4);
  const key = `${card?.set}/${card?.id}`;
  await page.waitForFunction((wanted) => window.shown.app.getState().card === wanted, key);
  // Far from its page the mark leaves the DOM, so the jump that follows has to bring it back
  // before it can flash.
  await scrollTo(page, 1e6);
  await mark.waitFor({ state: 'detached' });
  await page.evaluate((wanted) => window.shown.app.getState().jumpTo(wanted), key);
  await page.locator('.pdf-mark.flash').first().waitFor();
  expect(await mark.isVisible()).toBe(true);

  await page.getByRole('button', { name: '搜索', exact: true }).click();
  await page.getByRole('searchbox').fill('sentence 9 on memory');
  // From here on only keys are used: Enter on a hit opens the popup for its text, then Tab and
  // Enter make the card. The query is in lower case, but the excerpt has to read as the document
  // does.
  await page.locator('.read-hit').first().press('Enter');
  await page.locator('.excerpt-popup').waitFor();
  for (const pressed of ['Tab', 'Enter']) await page.keyboard.press(pressed);
  await expect.poll(async () => (await cards(page)).map(({ excerpt }) => excerpt)).toContain('Sentence 9 on memory');
  for (const pressed of ['Shift+ArrowRight', 'Tab', 'Enter']) await page.keyboard.press(pressed);
  await expect.poll(() => cards(page)).toHaveLength(3);
});

it('takes a sentence over a page break, keeps the lines of code, and finds both again in a changed file', async () => {
  const page = await read({
    'manual.pdf': await manual('below the old bridge', 'in the harbour of the monks', 'beside the mill'),
  });
  await boxOf(page, 'old bridge');
  // The drag uses window coordinates, so both sides of the page break have to be in view at once.
  await scrollTo(page, 800);
  // People press, and think before they drag.
  await select(page, 'ties up his boat', 'harbour of the monks', 900);
  await page.getByRole('button', { name: '蓝' }).click();
  const marks = page.locator('.pdf-mark');
  await expect.poll(() => marks.count()).toBe(2);
  await select(page, 'monks, where', 'done < 1');
  await page.getByRole('button', { name: '绿' }).click();
  await expect.poll(() => cards(page)).toHaveLength(2);
  const [sentence, code] = await cards(page);
  expect(sentence?.excerpt).toBe('ties up his boat in the harbour of the monks');
  expect(sentence?.anchor).toMatchObject({ page: 1, more: [{ page: 2 }] });
  // The prose stays a paragraph, while the code goes into a fence with its line ends and its
  // indent of two spaces.
  expect(code?.excerpt).toBe(
    'monks, where the water is calm.\n\n```\nwhile read boat; do\n  echo "$boat"\ndone < 1\n```',
  );

  // Overwrites the file under the open reader and jumps to the first card. `pages` has to differ
  // from the count shown before, here 5 and then 4, or the wait could end while the old document
  // still stands there.
  const replace = async (bytes: Uint8Array, pages: number) => {
    const written = Buffer.from(bytes).toString('base64');
    await page.evaluate(async (base64) => {
      const { app, SET } = window.shown;
      const file = Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0));
      await app.getState().vault!.writeSource(SET, 'manual.pdf', file);
    }, written);
    await page.getByText(`/ ${pages}`, { exact: true }).waitFor();
    await page.evaluate((key) => window.shown.app.getState().jumpTo(key), `${sentence?.set}/${sentence?.id}`);
  };
  // The sentence moves from pages 1 and 2 to pages 4 and 5, so the page number in the anchor alone
  // would lead to the wrong place.
  await replace(await manual('a', 'b', 'c', 'below the old bridge', 'in the harbour of the monks'), 5);
  const mark = page.locator(`.pdf-page[data-page="5"] .pdf-mark[data-card$="${sentence?.id}"]`);
  // The view may still be on its way there.
  const distance = async () => {
    const [words, marked] = [await boxOf(page, 'in the harbour of the monks'), await mark.boundingBox()];
    return Math.abs(marked!.x - words.x) + Math.abs(marked!.y - words.y);
  };
  await expect.poll(distance).toBeLessThan(6);

  await replace(await book(4), 4);
  await page.getByText('找不到这段摘录').waitFor();
}, 200_000);

it('cuts an area that spans pages out of a scan', async () => {
  const page = await read({ 'scan.pdf': await scan(browser) });
  await page.locator('.pdf-sheet[data-drawn]').first().waitFor();
  await scrollTo(page, 900);
  await page.mouse.move(300, 300);
  await page.mouse.down();
  // The pointer rests until the area exists, and only then moves. Playwright counts an empty box
  // as invisible, so the wait asks for `attached`.
  await page.locator('.pdf-area').waitFor({ state: 'attached' });
  await page.mouse.move(700, 700, { steps: 4 });
  await page.mouse.up();
  await page.getByRole('button', { name: '绿' }).click();
  await page.locator('.pdf-mark.area').first().waitFor();
  const [card] = await cards(page);
  expect(card?.color).toBe('green');
  expect(card?.anchor).toMatchObject({ page: 1, more: [{ page: 2 }] });
  const width = await page.evaluate(
    async ([set, image]) => {
      const bytes = await window.shown.app.getState().vault!.readAsset(set as string, image as string);
      return (await createImageBitmap(new Blob([bytes as BlobPart]))).width;
    },
    [card?.set, card?.image],
  );
  // Rects hold shares of the page, with the width in third place. A width of 0.4 gives 0.4 * 595 *
  // 3 = 714 pixels, so the picture is cut at three times the page's own size. A card without a PDF
  // anchor leaves no rect, and the next line throws.
  const rects = card?.anchor?.type === 'pdf' ? card.anchor.rects : [];
  expect(width).toBe(Math.round(rects[0]![2] * 595 * 3));
});

it('lays text under its picture in any font', async () => {
  const { bytes, from, to } = await oddFont(browser);
  const page = await read({ 'odd.pdf': bytes });
  const word = await boxOf(page, 'Mommy');
  const sheet = (await page.locator('.pdf-sheet').boundingBox())!;
  // Two digits allow a difference below 0.005, which is half a percent of the page width.
  expect((word.x - sheet.x) / sheet.width).toBeCloseTo(from, 2);
  expect((word.x + word.width - sheet.x) / sheet.width).toBeCloseTo(to, 2);

  await page.evaluate(() => {
    // The place has a quote but no rects, so the reader has to find the words itself. They begin
    // with the word measured above, so the flash has to begin at the same share.
    const { app, SET } = window.shown;
    app.getState().jumpToPlace(SET, 'sources/odd.pdf', { page: 1, quote: 'Mommy swims' } as never);
  });
  const mark = (await page.locator('.pdf-mark.flash').boundingBox())!;
  expect((mark.x - sheet.x) / sheet.width).toBeCloseTo(from, 2);
});

it('excerpts and finds Arabic as it reads, and marks just that', async () => {
  const page = await read({ 'leaflet.pdf': await leaflet(browser) });
  const [from, to] = [await boxOf(page, 'الاتصال'), await boxOf(page, 'ECG')];
  // Arabic begins at the right, so the drag starts at the right edge of the first word. `ECG` runs
  // from left to right and therefore ends at its own right edge.
  await page.mouse.move(from.x + from.width - 1, from.y + from.height / 2);
  await page.mouse.down();
  await page.mouse.move(to.x + 100, to.y + 5);
  await page.mouse.move(to.x + to.width - 1, to.y + to.height / 2);
  await page.mouse.up();
  await page.getByRole('button', { name: '蓝' }).click();
  await expect.poll(() => cards(page)).toHaveLength(1);
  expect((await cards(page))[0]?.excerpt).toBe('الاتصال بالرقم 112 خلال 15 دقيقة (ECG');
  const mark = (await page.locator('.pdf-mark').boundingBox())!;
  // With -1 digits the edges may lie up to 5 pixels apart.
  expect(mark.x + mark.width).toBeCloseTo(from.x + from.width, -1);
  await page.getByRole('button', { name: '搜索', exact: true }).click();
  await page.getByRole('searchbox').fill('إلى قسم الطوارئ');
  await expect.poll(() => page.locator('.read-hit').count()).toBe(1);
});

it('lays a vertical line over its letters', async () => {
  const page = await read({ 'column.pdf': await column('春の手紙が来た') });
  const word = await boxOf(page, '手紙');
  const sheet = (await page.locator('.pdf-sheet').boundingBox())!;
  expect((word.x + word.width / 2 - sheet.x) / sheet.width).toBeCloseTo(0.5, 2);
  expect((word.y - sheet.y) / sheet.height).toBeCloseTo(60 / 400, 1);
});

it('cuts pictures out of pages and joins them without the white between them', async () => {
  const page = await read({ 'book.pdf': await book(2) });
  const sizes = await page.evaluate(async () => {
    const { app, pdf, SET } = window.shown;
    const opened = await pdf.openPdf((await app.getState().vault?.readSource(SET, 'sources/book.pdf')) as Uint8Array);
    const sizeOf = async (picture: Uint8Array | Blob) => {
      const { width, height } = await createImageBitmap(new Blob([picture as BlobPart]));
      return [width, height];
    };
    // The first line stands below the top margin; nothing stands in the last fifth of a page.
    const head = await pdf.renderPageRegion(opened, 1, [0, 0, 1, 0.12], 1);
    const white = await pdf.renderPageRegion(opened, 1, [0, 0.95, 0.5, 0.05], 1);
    const joined = async (...crops: Uint8Array[]) => (await sizeOf(await pdf.stitchCrops(crops, 10)))[1];
    return {
      flat: await sizeOf(await pdf.renderPageRegion(opened, 1, [0, 0.5, 0.5, 0], 2)),
      jpeg: await sizeOf(await pdf.pageJpegBlob(opened, 2)),
      heights: [await sizeOf(head), await sizeOf(white)].map(([, height]) => height),
      whiteFirst: await joined(white, white, white),
      headFirst: await joined(head, white),
      headLast: await joined(white, head),
    };
  });
  const [head = 0, white = 0] = sizes.heights;
  // Of three white crops the first keeps its height, and each later one shrinks to a single row.
  // If a crop had 42 rows, that would make 42 + 10 + 1 + 10 + 1 = 64. A region without height
  // still gives one row, here 0.5 * 595 * 2 = 595 pixels wide.
  expect(sizes).toMatchObject({ flat: [595, 1], jpeg: [1100, 1557], whiteFirst: white + 10 + 1 + 10 + 1 });
  expect(sizes.headFirst).toBeLessThanOrEqual(head + 10 + 1);
  // The lower crop has to lose more than 40 rows, the white above its first line.
  expect(sizes.headLast).toBeLessThan(white + 10 + head - 40);
});

it('reads of a large file only what it shows', async () => {
  const page = await read({ 'scan.pdf': await scan(browser, 5) });
  const share = await page.evaluate(async () => {
    const { app, pdf, SET } = window.shown;
    const bytes = (await app.getState().vault?.readSource(SET, 'sources/scan.pdf')) as Uint8Array;
    let taken = 0;
    // Hands out the bytes from `from` up to but not including `to`, and counts them. A stretch
    // read twice counts twice.
    const read = async (from: number, to: number) => {
      taken += to - from;
      return bytes.slice(from, to);
    };
    const opened = await pdf.openPdf({ length: bytes.length, read });
    // Page 5 is the last, so the pages before it would show in the count if they had to be read on
    // the way.
    await pdf.renderPageRegion(opened, 5, [0, 0, 0.5, 0.5], 1);
    await pdf.closePdf(opened);
    return taken / bytes.length;
  });
  expect(share).toBeLessThan(0.5);
});

it('keeps a long book light and its reading place where it was', async () => {
  const page = await read({ 'book.pdf': await book(500) });
  await boxOf(page, 'Page 1 of');
  const field = page.getByRole('textbox', { name: '页码' });
  await field.fill('321');
  await field.press('Enter');
  // The last stretch is scrolled in sight.
  await expect.poll(async () => (await boxOf(page, 'Page 321 of')).y).toBeLessThan(180);
  expect(await page.locator('.pdf-page').count()).toBeLessThan(6);

  // Leaves the top of the page, so that remembering just the page number would not be enough.
  await page.locator('.pdf-view').evaluate((view) => view.scrollBy(0, 333));
  const before = await placeAt(page, 0);
  for (const name of ['放大', '放大', '放大', '缩小']) await page.getByRole('button', { name }).click();
  expect(await placeAt(page, 0)).toBeCloseTo(before, 2);
  await page.setViewportSize({ width: 700, height: 600 });
  await page.locator('.pdf-page').first().waitFor();
  expect(await placeAt(page, 0)).toBeCloseTo(before, 2);

  const under = await placeAt(page, 200);
  await page.mouse.move(350, 0);
  const top = (await page.locator('.pdf-view').boundingBox())!.y;
  await page.mouse.move(350, top + 200);
  await page.keyboard.down('Control');
  // With Control held the wheel zooms, and what has to stay put is the spot under the pointer, not
  // the top of the view.
  for (let turn = 0; turn < 5; turn++) await page.mouse.wheel(0, -80);
  await page.keyboard.up('Control');
  await expect.poll(() => placeAt(page, 200)).toBeCloseTo(under, 2);

  await page.waitForTimeout(700);
  await page.reload();
  // Only a few pages are in the DOM at a time, so finding this text shows that the place came
  // back.
  await boxOf(page, 'Page 321 of');
});

it('finds a text over line ends, marks the same hits as it lists, and shows contents', async () => {
  const page = await read({ 'paper.pdf': await paper(browser), 'essay.pdf': await essay(browser) });
  await boxOf(page, 'Of memory');
  await page.keyboard.press('Control+f');
  const field = page.getByRole('searchbox');
  await field.fill('light SAYS that a reader');
  const hits = page.locator('.read-hit');
  await page.getByText(/^13$/).waitFor();
  await field.press('Enter');
  // Hits are painted as CSS highlights, so their ranges are read from the registry and not from
  // elements.
  const marked = () =>
    page.evaluate(() => {
      const [current] = [...(CSS.highlights.get('kq-search-cur') ?? [])] as Range[];
      return { all: CSS.highlights.get('kq-search')?.size, current: current?.toString().replace(/\s+/g, ' ') };
    });
  await expect.poll(marked).toMatchObject({ current: 'light says that a reader' });
  await hits.last().click();
  await page.getByText('13 / 13').waitFor();
  await expect.poll(async () => (await marked()).current).toBe('light says that a reader');

  await page.getByRole('button', { name: '目录', exact: true }).click();
  await page.getByRole('button', { name: /5 Of return/ }).click();
  // The last heading can't come higher than the paper's end lets it.
  const headingIsUp = () => expect.poll(async () => (await boxOf(page, '5 Of return')).y).toBeLessThan(400);
  await headingIsUp();
  await page.getByRole('complementary').getByRole('button', { name: '搜索' }).click();
  expect(await field.inputValue()).toBe('light SAYS that a reader');
  await page.keyboard.press('Escape');
  await headingIsUp();

  await page.evaluate(() => window.shown.app.getState().openSource('sources/essay.pdf'));
  await boxOf(page, '读书记');
  await page.keyboard.press('Control+f');
  await field.fill('轻声念了起来');
  await page.locator('.read-hit').nth(8).waitFor();
  await page.keyboard.press('Escape');

  // Such a font is as wide in every character as one for code, and its PDFs hold a radical for one of these.
  await select(page, '船家听不懂', '收进舱里');
  await page.getByRole('button', { name: '蓝' }).click();
  await expect.poll(() => cards(page)).toMatchObject([{ excerpt: '船家听不懂，只笑着点头，把长长的缆绳收进舱里' }]);
  // The renderer leaves a canvas below the page, into which the whole window could scroll.
  expect(await page.evaluate(() => document.documentElement.scrollHeight - innerHeight)).toBe(0);
});

it('brings every hit into sight, also in a narrow and zoomed view, and does not take the limit for the count', async () => {
  const page = await read({ 'paper.pdf': await paper(browser) });
  await page.setViewportSize({ width: 780, height: 700 });
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await boxOf(page, 'Of memory');
  for (let step = 0; step < 5; step++) await page.getByRole('button', { name: '放大' }).click();
  await page.keyboard.press('Control+f');
  const field = page.getByRole('searchbox');
  await field.fill('Sentence 4');
  await page.locator('.read-hit').nth(9).waitFor();
  const inSight = () =>
    page.evaluate(() => {
      // A point 2 pixels inside the hit, at half its height, has to show a page. Outside the
      // window `elementFromPoint` gives null, and something lying over the page would give an
      // element that isn't in `.pdf-page`, so both count as out of sight.
      const [current] = [...(CSS.highlights.get('kq-search-cur') ?? [])] as Range[];
      const { x = 0, y = 0, height = 0 } = current?.getClientRects()[0] ?? {};
      return document.elementFromPoint(x + 2, y + height / 2)?.closest('.pdf-page') != null;
    });
  for (let hit = 1; hit <= 10; hit++) {
    await field.press('Enter');
    await page.getByText(`${hit} / 10`).waitFor();
    await expect.poll(inSight, { timeout: 30_000 }).toBe(true);
  }
  await field.fill('e');
  await page.getByText('500+').waitFor();
});

it('asks for a password once, and keeps it and the reading place under a new name', async () => {
  const page = await read({ 'book.pdf': await book(30, 'sesame') });
  await page.getByLabel('密码').fill('sesame');
  await page.keyboard.press('Enter');
  await boxOf(page, 'Page 1 of');
  await scrollTo(page, 20_000);
  await page.waitForTimeout(800);
  const place = await placeAt(page, 0);
  await page.evaluate(() => window.shown.app.getState().patch({ view: 'split' }));
  await expect.poll(() => placeAt(page, 0), { timeout: 10_000 }).toBeCloseTo(place, 1);
  await page.locator('.source-open').press('F2');
  await page.keyboard.type('renamed');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => window.shown.app.getState().source === 'sources/renamed.pdf');
  // The password isn't typed again. If the reader asked for it, no page would be there and
  // `placeAt` would stay at 0.
  await expect.poll(() => placeAt(page, 0), { timeout: 10_000 }).toBeCloseTo(place, 1);
});
