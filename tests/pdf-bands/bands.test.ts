/*
 * Drives the PDF reader in a real browser to check folds, text bands and translations laid into
 * the pages. The tests begin with start, which imports one PDF, waits for its first drawn sheet
 * and hands back a reader of the stored ink file. Gestures go through tool, pointAt, fold and
 * openBand, with heights given as shares of the page. What the reader shows and stores arrives
 * late, so most checks poll. Model answers are scripted, and a gate holds one back where the order
 * of events matters.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, it, type TestContext, vi } from 'vitest';
import { bookWith, openBook } from '../harness/book.ts';
import { gate, type ModelRequest } from '../harness/fake-model.ts';
import { createSandbox, needPeer, plainBrowser } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { book, scan } from '../pdf/documents.ts';
import { boxOf, select } from '../pdf/text.ts';

vi.setConfig({ testTimeout: 180_000 });
/**
 * Passed to the polls, which would otherwise give up after Vitest's default of one second.
 */
const patient = { timeout: 20_000 };

const renewed = renewedApplication(({ env }) => ({ env }));

/**
 * The returned stored() reads the file anew at each call and gives an empty object while there is
 * none, so a poll may begin before the first write.
 */
async function start(pdf: Uint8Array) {
  const application = await renewed({ files: bookWith({ 'sources/p.pdf': pdf }) });
  const { page, sandbox } = application;
  await openBook(page, 'p.pdf');
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.locator('.pdf-sheet[data-drawn]').first().waitFor();
  const file = sandbox.path('data/Library/Book/sources/.p.pdf.ink');
  return { ...application, stored: () => (existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}) };
}

/**
 * Typesets paper.tex in a sandbox of its own. Batch mode keeps pdflatex from stopping to ask for
 * input, and a failing exit code throws here instead of leaving a missing PDF to be found later.
 */
function paper(test: TestContext): Uint8Array {
  const sandbox = createSandbox();
  sandbox.write({ 'home/paper.tex': readFileSync(new URL('paper.tex', import.meta.url)) });
  execFileSync(needPeer(test, 'pdflatex'), ['-interaction=batchmode', 'paper.tex'], { cwd: sandbox.path('home') });
  return readFileSync(sandbox.path('home/paper.pdf'));
}

/** Chooses a tool of the reader, be it in the bar or in its menu. */
async function tool(page: Page, name: string): Promise<void> {
  const bar = page.getByRole('toolbar', { name: '阅读工具条' });
  // The name must be followed by a full-width colon or the end, so 翻译 finds a button called 翻译 or
  // 翻译：… but not 翻译选项.
  const named = { name: new RegExp(`^${name}(：|$)`) };
  // isVisible answers at once without waiting, so a tool that is not in the bar at this moment is
  // looked for in the menu.
  if (await bar.getByRole('button', named).isVisible()) return bar.getByRole('button', named).click();
  await bar.getByRole('button', { name: '更多' }).click();
  await page.getByRole('menu').getByText(name, { exact: true }).click();
}

/** The point at a height of the first page, in its last slice. */
async function pointAt(page: Page, y: number): Promise<[number, number]> {
  // The sheet's box stands for the whole page, even in a slice that shows a part of it. A share of
  // its height therefore names the same place on the page whatever is folded above, as long as
  // that place lies in the last slice.
  const sheet = (await page.locator('.pdf-page[data-page="1"] .pdf-sheet').last().boundingBox())!;
  return [sheet.x + sheet.width / 2, sheet.y + y * sheet.height];
}

/**
 * Drags with the fold tool from one height to the other. The steps send moves in between, as a
 * hand would, rather than a single jump.
 */
async function fold(page: Page, from: number, to: number): Promise<void> {
  await tool(page, '折页');
  await page.mouse.move(...(await pointAt(page, from)));
  await page.mouse.down();
  await page.mouse.move(...(await pointAt(page, to)), { steps: 3 });
  await page.mouse.up();
}

/**
 * Returns only once the text box is there, so that the caller can type straight away.
 */
async function openBand(page: Page, y: number): Promise<void> {
  await tool(page, '文字留白');
  await page.mouse.click(...(await pointAt(page, y)));
  await page.getByRole('textbox', { name: '文字留白' }).waitFor();
}

// Folds, adds a band, marks a sentence and searches for it, then compares all of these with the
// drawn picture at several zooms. After that it reloads to see that the stored state leads to the
// same places, and undoes an opened fold.
it('keeps highlights, hits and jumps on their words below a fold and a band, also zoomed', async () => {
  const { page, stored } = await start(await book(4));
  const words = 'Sentence 12 on';
  await boxOf(page, words);
  await fold(page, 0.125, 0.25);
  await page.locator('.pdf-fold').hover();
  await page.getByRole('tooltip').locator('img').waitFor();
  await openBand(page, 0.327);
  await page.keyboard.type('Since $a^2$ holds');
  await page.keyboard.press('Escape');
  await page.locator('.pdf-band .katex').waitFor();
  await expect.poll(stored, patient).toMatchObject({ bands: [{ page: 1, text: 'Since $a^2$ holds' }] });
  // Baselines lie 17 units apart from 72 on, and letters reach from 8 above them to 2.5 below.
  const { folds, bands } = stored();
  // The free gap below a baseline runs from 2.5 to 9 units, so its middle is 5.75 and half its
  // width 3.25. The raw points would all fail: 0.125 of 842 is 105.25, which lies 16.25 past a
  // baseline, 0.25 gives exactly 2.5 and 0.327 about 16.3. The test passes only if the reader
  // moves each cut into a gap.
  for (const y of [folds[0].y0, folds[0].y1, bands[0].at])
    expect(Math.abs(((y * 842 - 72) % 17) - 5.75)).toBeLessThan(3.25);

  expect(await select(page, words, words)).toBe(words);
  await page.getByRole('button', { name: '蓝' }).click();
  await page.locator('.pdf-mark').first().waitFor({ state: 'attached' });
  await page.locator('.pdf-view').focus();
  await page.keyboard.press('Control+f');
  const field = page.locator('.pdf-reader').getByRole('searchbox');
  await field.fill(words);
  await page.locator('.read-hit').first().click();

  /** How far the hit and the highlight lie from where the picture in the slice under them has the words. */
  const misses = (line: number) =>
    page.evaluate((baseline) => {
      // The hit is painted through the CSS highlight registry and has no element of its own, so
      // its place comes from the range.
      const [hit] = [...(CSS.highlights.get('kq-search-cur') ?? [])] as Range[];
      const box = hit?.getBoundingClientRect();
      const slice = box && document.elementsFromPoint(box.x + 2, box.y + 4).find((each) => each.matches('.pdf-slice'));
      // With no hit, or with none of the slices under it in the window, the distance is infinite
      // and the poll goes on.
      if (!slice) return Infinity;
      const [sheet, mark] = ['.pdf-sheet', '.pdf-mark'].map((each) =>
        slice.querySelector(each)!.getBoundingClientRect(),
      );
      // Letters reach from 8 above the baseline to 2.5 below, so their middle is close to 3 units
      // above it.
      const drawn = sheet!.top + ((baseline - 3) / 842) * sheet!.height;
      const off = [box, mark!].map(({ top, bottom }) => Math.abs((top + bottom) / 2 - drawn));
      // Takes the worst of the two vertical errors and the sideways gap between hit and highlight,
      // and turns pixels into page units. One limit then holds at every zoom.
      return (Math.max(...off, Math.abs(box.x - mark!.x)) / sheet!.height) * 842;
    }, line);
  const [, top] = (await page.locator('.pdf-mark').first().getAttribute('style'))!.match(/top: ([\d.]+)%/)!;
  // Finds the baseline from the highlight's top, which is a percentage of 842 units. A top of
  // 27.8% is about 234; adding 9 and taking off 72 leaves 171, which is 10.06 lines of 17, rounded
  // to 10, so the baseline is 242.
  const baseline = 72 + 17 * Math.round((Number(top) * 8.42 + 9 - 72) / 17);
  for (const zoom of ['缩小', '放大', '放大', '放大', '放大']) {
    await tool(page, zoom);
    // Clicking the hit again makes the reader go to it at the new zoom, as misses can only measure
    // what is in the window.
    await page.locator('.read-hit').first().click();
    await expect.poll(() => misses(baseline), patient).toBeLessThan(2.5);
  }
  await field.press('Escape');

  await page.reload();
  await page.locator('.pdf-band .katex').waitFor({ state: 'attached' });
  // Scrolls far past the end, so that the first page leaves the view and its fold is taken out of
  // the document. The jump that follows then has to work out its target with the fold and band not
  // rendered.
  await page.locator('.pdf-view').evaluate((view) => view.scrollTo(0, 1e6));
  await page.locator('.pdf-fold').waitFor({ state: 'detached' });
  await page.locator('.map-node', { hasText: words }).click();
  const viewTop = (await page.locator('.pdf-view').boundingBox())!.y;
  // The jump should leave the words 140 pixels below the top of the view, give or take 3.
  await expect.poll(async () => Math.abs((await boxOf(page, words)).y - viewTop - 140), patient).toBeLessThan(3);

  await page.locator('.pdf-fold').click();
  await expect.poll(stored, patient).toMatchObject({ folds: [] });
  await page.keyboard.press('Control+z');
  // Compares with the folds read before the reload, so undo must bring back the same positions and
  // not just some fold.
  await expect.poll(stored, patient).toMatchObject({ folds });
});

it('loses nothing of two windows that fold, and type in one band', async () => {
  const { page, stored, newWindow } = await start(await book(1));
  const other = await newWindow();
  await openBook(other, 'p.pdf');
  await boxOf(other, 'Page 1 of');
  // Both windows fold at the same time and at different heights. If one write replaced the other,
  // a window would end up with fewer than two folds.
  await Promise.all([fold(page, 0.125, 0.2), fold(other, 0.3, 0.35)]);
  for (const each of [page, other]) await expect.poll(() => each.locator('.pdf-fold').count(), patient).toBe(2);

  await openBand(page, 0.45);
  await page.keyboard.type('middle');
  await other.locator('.pdf-band').getByText('middle').click();
  // The caret goes to the start here while the other window's stays at the end, so both type into
  // the same text at once without meeting. Only a merge of both edits gives "first middle last".
  await other.getByRole('textbox', { name: '文字留白' }).press('Home');
  await Promise.all([other.keyboard.type('first '), page.keyboard.type(' last')]);
  await Promise.all([other, page].map((each) => each.keyboard.press('Escape')));
  for (const each of [page, other]) await each.getByText('first middle last').waitFor();
  // The empty objects match any fold, so this checks that there are exactly two, whatever their
  // positions.
  await expect.poll(stored, patient).toMatchObject({ folds: [{}, {}], bands: [{ text: 'first middle last' }] });
});

const segmentsOf = ({ last }: ModelRequest) => [...last.matchAll(/<s id="(\d+)">(.*?)<\/s>/g)];
/**
 * Answers each numbered segment under its own id, with 译 before the text and an image tag behind
 * it. For example, <s id="1">Boatman</s> becomes <s id="1">译Boatman <img src=x></s>. The tag is
 * there to show later that markup from the model does not become an element.
 */
const translated = (request: ModelRequest): string =>
  segmentsOf(request)
    .map(([, id, text]) => `<s id="${id}">译${text} <img src=x></s>`)
    .join('\n');

it('translates a paper in two columns under its paragraphs, and says why when it cannot', async (test) => {
  const { page, model } = await start(paper(test));
  const bands = page.locator('.pdf-page[data-page="1"] .pdf-translation');
  const all = page.locator('.pdf-translation');
  // The first page fails last: once it is translated, the others are out of sight.
  const late = gate();
  model.always(({ last }) => ({
    after: last.includes('Passage one ') ? late : undefined,
    error: { status: 400, message: 'Out of words' },
  }));
  await tool(page, '翻译');
  // The space after the number word in the search keeps "Passage four " from matching "Passage
  // fourteen".
  for (const passage of ['one', 'four', 'eighteen'])
    await expect
      .poll(() => model.requests.some(({ last }) => last.includes(`Passage ${passage} `)), patient)
      .toBe(true);
  // The difference counts translations outside the first page. It has to reach zero while the
  // first page's request is still held at the gate.
  await expect.poll(async () => (await all.count()) - (await bands.count()), patient).toBe(0);
  late.open();
  await page
    .getByRole('alert')
    .getByText(/^翻译失败：.*Out of words/)
    .waitFor();
  await expect.poll(() => all.count(), patient).toBe(0);
  model.always(translated);
  await page.getByRole('button', { name: '再试一次' }).click();
  const formulas = bands.filter({ hasText: 'be the place of traveller' });
  await expect.poll(() => formulas.locator('.katex').count(), patient).toBe(4);
  await bands.locator('li', { hasText: 'the load' }).locator('.katex').waitFor();
  await page.locator('.pdf-page[data-page="2"] .pdf-translation', { hasText: 'Passage four' }).waitFor();
  expect(await page.locator('.pdf-translation img').count()).toBe(0);
  expect(JSON.stringify(model.requests)).not.toContain('Journal of Ferry');

  await page.locator('.pdf-view').evaluate((view) => view.scrollTo(0, 0));
  const author = (await page.locator('.pdf-text span', { hasText: 'Boatman' }).boundingBox())!;
  await tool(page, '折页');
  // The drag runs from 3 pixels above the author's line to 1 below it, so the fold swallows that
  // line. Its translation must go with it and come back when the fold is opened.
  await page.mouse.move(author.x, author.y - 3);
  await page.mouse.down();
  await page.mouse.move(author.x + 60, author.y + author.height + 1, { steps: 3 });
  await page.mouse.up();
  await bands.filter({ hasText: 'Boatman' }).waitFor({ state: 'detached' });
  await page.locator('.pdf-fold').click();
  await bands.filter({ hasText: 'Boatman' }).waitFor();

  // Looks at this moment only, which is why the first use is polled. The second can be read
  // directly, since the switch has taken effect by then.
  const shows = (text: string) => page.locator('.pdf-text span', { hasText: text }).first().isVisible();
  await tool(page, '翻译选项');
  await page.getByRole('switch', { name: '只显示译文' }).click();
  await expect.poll(() => shows('Boatman'), patient).toBe(false);
  // A paragraph that has another column beside it stays.
  expect(await shows('traveller')).toBe(true);
  await page.getByRole('switch', { name: '按住 Shift 悬停翻译一段' }).click();
  // Without exact, 翻译 would also match the switch for Shift and hovering, whose name contains it.
  await page.getByRole('switch', { name: '翻译', exact: true }).click();
  await page.keyboard.press('Escape');
  await expect.poll(() => page.locator('.pdf-translation').count(), patient).toBe(0);

  const { x, y } = await boxOf(page, 'holds all who');
  await page.keyboard.down('Shift');
  await page.mouse.move(x + 5, y + 3);
  // The whole list is compared, so the paragraph under the pointer must be the only one translated
  // on this page.
  await expect.poll(() => bands.allTextContents(), patient).toEqual([expect.stringContaining('译 where the set')]);
});

it('translates a scan from its picture, and ends a request that was stopped', async () => {
  const { page, model } = await start(await scan(await plainBrowser(), 2));
  await tool(page, '翻译');
  await page.getByText('这一页没有可以读出的文字').waitFor();
  const late = gate();
  // Queues two answers: the first waits at the gate for the request that gets stopped, the second
  // serves the repeated one.
  model.reply({ after: late, text: 'Too late' }, '# At the ferry\n\nThe mist $x^2$ had not lifted.');
  await tool(page, '按图翻译这一页');
  expect(JSON.stringify((await model.request(0)).body)).toContain('data:image/png;base64,');
  await page.getByRole('button', { name: '停止' }).click();
  await expect.poll(() => model.requests[0]?.aborted, patient).toBe(true);
  // Lets the first answer go only after its request was aborted. The last check would show "Too
  // late" if it still reached the page.
  late.open();
  await page.locator('.pdf-view').evaluate((view) => view.scrollTo(0, 0));
  await tool(page, '按图翻译这一页');
  await page.locator('.pdf-translation').getByRole('heading', { name: 'At the ferry' }).waitFor();
  expect(await page.locator('.pdf-translation').allTextContents()).toEqual([expect.stringContaining('The mist')]);
});
