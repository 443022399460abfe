/*
 * Checks keyword search in a running application, from reading a source to jumping to the place of
 * a hit. The first test hides rare words in files of many formats, looks them up in the search
 * box, and repeats one search after a restart without `data/semantic`. The second takes two cards
 * through slow loading, translation, an edit, unfinished input and removal. Its steps share one
 * window and one search box, so their order matters.
 */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { book, cardFile, openBook } from '../assistant/book.ts';
import { gate, startFakeModel } from '../harness/fake-model.ts';
import { startApplication } from '../harness/index.ts';
import { print } from '../walk/printed.ts';
import { composer } from '../zarize/steps.ts';
import { hit, patient, search, searchBox } from './steps.ts';

const fixture = (path: string) => readFileSync(join(import.meta.dirname, '..', path));

it('finds words in every kind of source, leads to their place, and says what it could not read', async () => {
  const pages = Array.from(
    { length: 420 },
    (_, at) => `Page ${at + 1} tells of tides and of the moon that draws them.`,
  );
  // Index 399 is page 400, as the texts count from 1. The hit has to name that page, and opening
  // it has to bring the viewer there.
  pages[399] += ' Here the narwhal surfaces.';
  const [pdf] = await print([pages]);
  const cell = { cell_type: 'markdown', metadata: {}, source: 'The axolotl keeps its gills for life, $x^2$.' };
  const files = book(
    {},
    {
      'sources/broken.pdf': '%PDF-1.7 and no more',
      'sources/sea.pdf': pdf!,
      'sources/ferry.docx': fixture('office/files/ferry.docx'),
      'sources/ferry.epub': fixture('office/files/ferry.epub'),
      'sources/fares.xlsx': fixture('office/files/fares.xlsx'),
      'sources/talk.pptx': fixture('slides/files/pandoc.pptx'),
      'sources/deep/page.html': '<h1>Birds</h1><table><tr><td>hoopoe</td><td>crest</td></table>',
      'sources/lab.ipynb': JSON.stringify({ nbformat: 4, metadata: {}, cells: [cell] }),
      'sources/film.srt': '1\n00:00:01,000 --> 00:00:02,000\nA <i>pangolin</i> rolls up.\n',
    },
  );
  let application = await startApplication({ files, language: 'en' });
  let { page } = application;
  page.setDefaultTimeout(patient.timeout);
  await page.locator('main').getByText('Book').first().waitFor();

  await search(page, 'narwhal');
  await hit(page, 'p.400').waitFor();
  await searchBox(page).getByText('“broken.pdf” was not searched: Couldn’t read the PDF’s text').waitFor();
  await page.keyboard.press('Enter');
  await expect.poll(() => page.getByRole('textbox', { name: /page/i }).inputValue(), patient).toBe('400');

  // Words that only their own source contains. Some need more than plain matching: “pangolins”
  // must find “pangolin”, which stands between tags in the subtitles, and “hoopoe” is in a table
  // cell.
  const found = [
    ['hoopoe', 'page.html'],
    ['axolotl', 'lab.ipynb'],
    ['pangolins', 'film.srt'],
    ['东岸', 'fares.xlsx'],
    ['融雪', 'talk.pptx'],
    ['柳树', 'ferry.epub'],
    ['瞄着', 'ferry.docx'],
  ] as const;
  for (const [word, source] of found) {
    await search(page, word);
    await hit(page, source).first().waitFor();
  }
  await search(page, '第 30 天 柳树');
  await hit(page, '第 30 天').first().waitFor();
  // Starts watching before the click, since a highlight that comes and goes could be missed
  // afterwards. Without a highlight the joined text is empty, which counts as false, so the wait
  // goes on.
  const flashed = page.waitForFunction(() => [...(CSS.highlights.get('kq-flash') ?? [])].map(String).join());
  await hit(page, 'ferry.docx').filter({ hasText: '第 30 天' }).first().click();
  expect(await (await flashed).jsonValue()).toContain('30 天');

  await application.quit();
  // Only after quitting, so that no running process still writes there. Without `force` this
  // throws if the folder doesn't exist, so it also shows that there was something to remove.
  rmSync(application.sandbox.path('data/semantic'), { recursive: true });
  application = await application.restart();
  // The old page went with the old process; `hits` below reads the variable and so asks the new
  // one.
  ({ page } = application);
  // A search waits 20 s for documents that are not read yet, and then answers without them.
  const hits = async () => (await page.evaluate(() => window.kq.semantic.search('hoopoe'))).hits;
  await expect
    .poll(async () => (await hits()).map(({ item }) => item.source), { timeout: 120_000 })
    .toEqual(['sources/deep/page.html']);
}, 300_000);

it('opens from a composer, follows edits, and searches the translation too', async () => {
  const model = await startFakeModel();
  onTestFinished(() => model.close());
  const files = book({
    a: cardFile('a', '线性代数', '这个矩阵的特征值都是实数，因为它是对称的：$A = A^T$。'),
    b: cardFile('b', 'Otters', 'They hold hands while they sleep in the water.'),
  });
  const { page } = await startApplication({ files, env: model.env, language: 'en' });
  await openBook(page);
  page.setDefaultTimeout(patient.timeout);
  await page.getByRole('button', { name: 'Assistant' }).click();
  await composer(page).fill('half a question');
  // Holds back the script of the search box while the user already types. The route must be in
  // place before the first opening, because a loaded module isn't fetched again.
  const loading = gate();
  await page.route('**/SearchBox-*.js', async (route) => {
    await loading;
    await route.continue();
  });
  await page.keyboard.press('Control+k');
  await page.keyboard.type('ثعلب');
  loading.open();
  // What was typed during loading has to arrive in the box, complete and in order.
  await expect.poll(() => searchBox(page).getByRole('combobox').inputValue(), patient).toBe('ثعلب');
  await page.keyboard.press('Control+a');
  await page.keyboard.type('otter');
  await hit(page, 'They hold hands').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.type('?');
  // Shows two things: none of the early keys ended up in the composer, and Escape gave it back the
  // focus with the caret at the end.
  expect(await composer(page).inputValue()).toBe('half a question?');

  await page.keyboard.press('Control+,');
  await page.locator('.settings').getByText('Search', { exact: true }).click();
  await page.getByRole('switch', { name: /translate queries/ }).check();
  await page.keyboard.press('Control+,');
  // Set before the search that asks for it. The card has no “eigenvalue” in it, so only the
  // translated query can lead there.
  model.reply('<query>特征值</query>');
  await search(page, 'eigenvalue');
  await searchBox(page).getByText('Also searched: 特征值').waitFor();
  expect((await model.request(0)).last).toBe('<query>eigenvalue</query>');
  await page.keyboard.press('Enter');

  const title = page.locator('.card-editor').getByPlaceholder('Title');
  await expect.poll(() => title.inputValue(), patient).toBe('线性代数');
  await title.fill('谱定理');
  await title.blur();
  // “定理” is in the new title and nowhere else in the book, so a hit proves that the edit was
  // indexed.
  await search(page, '定理');
  await hit(page, '谱定理').waitFor();
  const input = await page.context().newCDPSession(page);
  // Puts “otter” into the box as an input method does before the text is confirmed. Such text must
  // not start a search.
  await input.send('Input.imeSetComposition', { text: 'otter', selectionStart: 5, selectionEnd: 5 });
  // A full search of the same word gives a wrongly started one time to show its hits, as `count`
  // doesn't wait.
  await page.evaluate(() => window.kq.semantic.search('otter'));
  expect(await hit(page, 'Otters').count()).toBe(0);
  // Confirmed text does count: now “矩阵” is searched and marked.
  await input.send('Input.insertText', { text: ' 矩阵' });
  await searchBox(page).locator('mark', { hasText: '矩阵' }).waitFor();
  await page.evaluate(() => window.kq.fs.remove('Book/cards/a.md'));
  // Not polled: the first search after the removal must already leave the card out.
  expect((await page.evaluate(() => window.kq.semantic.search('定理'))).hits).toEqual([]);
}, 300_000);
