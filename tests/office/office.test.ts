/*
 * Opens Word, spreadsheet, PowerPoint and EPUB files in the running program and checks what the
 * page shows of them. Some tests use the fixtures as they are; others rewrite single archive
 * entries with changed or cut a file in half. Content is read through texts and rows, while
 * boxInSight tells whether a passage is in view and where the mouse can select it. As documents
 * load and scroll in their own time, most checks poll through soon, and a direct one follows a
 * wait that has already settled the page.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { createSandbox, startApplication } from '../harness/index.ts';
import { boxInSight, fixture, openSource, startWith } from './steps.ts';

const soon = <T>(value: () => T) => expect.poll(value, { timeout: 15_000 });
/**
 * The prefix applies to the first selector of a list only, so alternatives have to be wrapped, as
 * in :is(h2, h3).
 */
const texts = (page: Page, selector: string) =>
  page.evaluate(
    (all) => [...document.querySelectorAll(all)].map(({ textContent }) => textContent),
    `.doc-inner ${selector}`,
  );
/**
 * The child nodes of a cell are joined by a space and empty ones dropped. Two paragraphs, one and
 * two, give 'one two'; an empty cell still gives '', so the columns keep their places.
 */
const rows = (page: Page, section = 0) =>
  page
    .locator(`.doc-section[data-section="${section}"] tr`)
    .evaluateAll((all) =>
      all.map((row) =>
        [...row.children].map((cell) => [...cell.childNodes].flatMap(({ textContent }) => textContent || []).join(' ')),
      ),
    );

/** An archive with some entries written anew. */
function changed(name: string, entries: Record<string, (text: string) => string>): Uint8Array {
  // An entry that the archive lacks is passed to its change as an empty text, so this can add
  // files as well as alter them.
  const files = unzipSync(fixture(name));
  for (const [path, change] of Object.entries(entries))
    files[path] = strToU8(change(strFromU8(files[path] ?? new Uint8Array())));
  return zipSync(files, { level: 1 });
}

/**
 * The sentence occurs in each fixture that is searched for it, far enough down to be out of sight
 * at the top.
 */
const LAST = '傍晚他又坐船回来';

const SHEETS = ['xlsx', 'xls', 'ods', 'csv'];
/**
 * One .docx name holds a .doc file on purpose: the content has to decide how it is read. The
 * sheets carry their format in front, since they would otherwise share one name.
 */
const startWithAll = () =>
  startWith({
    'new.docx': fixture('ferry.docx'),
    'old.docx': fixture('ferry.doc'),
    'paper.docx': fixture('paper.docx'),
    'talk.ppt': fixture('talk.ppt'),
    ...Object.fromEntries(SHEETS.map((kind) => [`${kind}-fares.${kind}`, fixture(`fares.${kind}`)])),
  });

it('shows Word files with their structure', async () => {
  const { page } = await startWithAll();
  const table = [
    ['A', '', 'C'],
    ['', 'one two', ''],
    ['甲', '乙', '丙'],
  ];
  await openSource(page, 'old');
  await soon(() => texts(page, ':is(h2, h3)')).toEqual(['水与船', 'Fares', '回来']);
  expect(await rows(page)).toEqual(table);
  expect(await texts(page, 'ul ul li')).toEqual(['长桨']);
  // The tag in this sentence belongs to the text and has to appear as it was written.
  expect(await texts(page, 'p')).toContain('The fare is “3 €” <b>, see the table and 回程.');

  await openSource(page, 'new');
  await soon(() => texts(page, ':is(h1, h2)')).toEqual(['渡口 The Ferry', '水与船', 'Fares', '回来']);
  expect(await rows(page)).toEqual(table);
  // KaTeX keeps the TeX source of a formula in its annotation element, so this compares the
  // converted formulas and not their drawing.
  expect(await texts(page, 'annotation')).toEqual([
    'v=\\frac{s}{t}',
    '\\sum_{i=1}^{n}{x_{i}^{2}}+\\int_{0}^{1}{\\sqrt{x}}dx+\\sqrt[3]{y}',
    '\\left(\\begin{matrix}a & b \\\\ c & d\\end{matrix}\\right)+\\lim_{n\\to\\infty}{\\vec{a}}+\\overline{b}+\\sin\\alpha',
  ]);
  // Only a formula standing directly in a paragraph matches, which singles out the one within
  // running text.
  expect(await texts(page, 'p:has(> .katex)')).toEqual([expect.stringMatching(/^船速为v.*，船家瞄着上游/)]);
  // A width above 0 needs a decoded image, so an img element with a broken source would not pass.
  await soon(() => page.locator('.doc-inner img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(160);
  await page.getByRole('link', { name: '[1]' }).click();
  await soon(() => boxInSight(page, 'Measured at one metre')).not.toBeNull();
});

it('shows the automatic numbers of a Word file, which are no part of its text', async () => {
  const { page } = await startWithAll();
  await openSource(page, 'paper');
  // The number is generated content and so never part of textContent. The computed value comes in
  // quotes with one character after the number: from "2.1 " the slice leaves 2.1.
  const numbered = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('.doc-inner .word-number')].map((element) => [
        getComputedStyle(element, '::before').content.slice(1, -2),
        element.firstChild?.textContent,
      ]),
    );
  // Several counters run side by side. The clauses go on with (b) after their sub-items, the plain
  // list starts again at 1, and the last heading gets 3 because the lists between do not count for
  // it.
  await soon(numbered).toEqual([
    ['1.', 'Introduction'],
    ['2.', 'Methods'],
    ['2.1', 'Rowing'],
    ['(a)', 'first clause'],
    ['i.', 'sub one'],
    ['ii.', 'sub two'],
    ['(b)', 'second clause'],
    ['(c)', 'third clause, continuing'],
    ['2.2', 'Sailing'],
    ['2.2.1', 'With wind'],
    ['第一条', '船只应当靠右行驶。'],
    ['第二条', '夜间应当点灯。'],
    ['1.', 'one'],
    ['2.', 'two'],
    ['3.', 'three'],
    ['3.', 'Results'],
  ]);
  // The outline does show the number, joined to the heading.
  await page.getByRole('button', { name: '目录 / 大纲' }).click();
  await page.getByRole('complementary').getByRole('button', { name: '2.2 Sailing', exact: true }).waitFor();
});

it('shows the sheets of every format, and the markup in a cell as text', async () => {
  const { page } = await startWithAll();
  for (const kind of SHEETS) {
    // The four files show nearly the same rows, so those of the previous file could pass for the
    // new one. Holding on to the old section lets the test wait until it has left the page; the
    // first time there is none, and the wait ends at once.
    const shown = await page.evaluateHandle(() => document.querySelector('.doc-section'));
    await openSource(page, `${kind}-fares`);
    await page.waitForFunction((former) => !former?.isConnected, shown);
    // The leading zeros of 007 and the markup in the note must survive as text. The last row has
    // four cells in the CSV file and three in the others, where one cell is missing beside the
    // label.
    await soon(() => rows(page)).toEqual([
      ['渡口', '日期', '人数', '备注'],
      ['东岸', '2024-03-05', '12.5', 'bold <img src=x onerror="document.title=1">'],
      ['西岸', '', '30', '007'],
      kind === 'csv' ? ['合计', '', '42.5', ''] : ['合计', '42.5', ''],
    ]);
    // A CSV file has one sheet only. In the others the second is empty, and its name is shown with
    // a remark.
    if (kind !== 'csv') expect(await texts(page, '[data-section="1"]')).toEqual(['a<b（空表）']);
  }
});

it('shows the texts of an old deck slide by slide', async () => {
  const { page } = await startWithAll();
  await openSource(page, 'talk');
  await soon(() => page.locator('.doc-section').count()).toBe(11);
  const first = await texts(page, '[data-section="0"] :is(h2, li, p)');
  expect(first).toEqual(['渡口 The Ferry', '桨和帆', '“3 €” <b>', 'A free box', 'Speak slowly.']);
  // A slide without readable text keeps its section and says so, which leaves the slides after it
  // at their own numbers.
  expect(await texts(page, '[data-section="1"]')).toEqual(['（读不到文字）']);
});

it.each(['ferry.docx', 'ferry.doc', 'fares.xlsx', 'talk.ppt', 'ferry.epub'])(
  'finds a sentence in %s, makes a card of it, and leads back to it after a restart',
  async (name) => {
    const application = await startWith({ [name]: fixture(name) });
    let { page } = application;
    // Boxes are measured and then dragged over, so a scroll still under way would put the mouse
    // beside the text.
    await page.emulateMedia({ reducedMotion: 'reduce' });
    await openSource(page, name);
    await page.locator('.doc-section').first().waitFor();
    await page.getByRole('toolbar').getByRole('button', { name: '搜索', exact: true }).click();
    await page.getByPlaceholder('在原文中搜索').fill(LAST);
    await soon(() => boxInSight(page, LAST)).not.toBeNull();
    // The same button closes the search again. The sentence is measured after that, as its place
    // may have changed.
    await page.getByRole('toolbar').getByRole('button', { name: '搜索', exact: true }).click();
    const { left, right, middle } = (await boxInSight(page, LAST))!;
    // One pixel inside both ends keeps the drag on the sentence itself.
    await page.mouse.move(left + 1, middle);
    await page.mouse.down();
    await page.mouse.move(right - 1, middle, { steps: 4 });
    await page.mouse.up();
    await page.getByRole('button', { name: '绿' }).click();
    await page.locator('.map-card', { hasText: LAST }).waitFor();
    // The view is left at the top, so that a place remembered across the restart is not that of
    // the sentence.
    await page.locator('.doc-view').evaluate((view) => view.scrollTo(0, 0));

    ({ page } = await application.restart());
    await page.locator('.doc-section').first().waitFor();
    await page.locator('.doc-view').evaluate((view) => view.scrollTo(0, 0));
    // This proves that the click on the card, and nothing before it, brings the sentence into
    // view.
    expect(await boxInSight(page, LAST)).toBeNull();
    await page.locator('.map-card', { hasText: LAST }).click();
    await soon(() => boxInSight(page, LAST)).not.toBeNull();
  },
  90_000,
);

it('says what is wrong with a file, and goes on', async () => {
  // Half the bytes, rounded down, leave a proper beginning and no end.
  const half = (name: string) => fixture(name).subarray(0, fixture(name).length >> 1);
  const drm = '<encryption><CipherReference URI="OEBPS/sections/section0002.xhtml"/></encryption>';
  // Each case pairs a content with a part of the message expected for it. In the replacements $&
  // stands for the matched text, so the original tag stays and something is added to it. The
  // oversized cases add 70 MiB of spaces and 4 Mi times five bytes, which is 20 MiB; both shrink
  // to little in the archive.
  const cases: [name: string, content: string | Uint8Array, message: string][] = [
    ...['ferry.docx', 'ferry.doc', 'fares.xlsx', 'fares.xls', 'talk.ppt', 'ferry.epub'].map(
      (name): [string, Uint8Array, string] => [name, half(name), '不完整或已损坏'],
    ),
    ...['docx', 'doc', 'xls', 'ods'].map((kind): [string, Uint8Array, string] => [
      `locked.${kind}`,
      fixture(`locked.${kind}`),
      '密码保护',
    ]),
    ['locked.xlsx', fixture('locked.docx'), '密码保护'],
    ['locked.epub', changed('ferry.epub', { 'META-INF/encryption.xml': () => drm }), '版权保护'],
    ['empty.doc', '', '是空的'],
    ['empty.xlsx', '', '是空的'],
    ['sheet.docx', fixture('fares.xlsx'), '不是 Word 文档'],
    ['sheet.doc', fixture('fares.xls'), '不是 Word 文档'],
    ['text.xlsx', 'Just words', '扩展名不符'],
    ['word.ppt', fixture('ferry.doc'), '不是 PowerPoint 文件'],
    ['word.epub', fixture('ferry.docx'), '不是 EPUB'],
    [
      'deep.docx',
      changed('ferry.docx', {
        'word/document.xml': (xml) =>
          xml.replace(
            '<w:body>',
            `$&${'<w:tbl><w:tr><w:tc>'.repeat(3000)}<w:p/>${'</w:tc></w:tr></w:tbl>'.repeat(3000)}`,
          ),
      }),
      '内容不正常',
    ],
    [
      'entity.docx',
      changed('ferry.docx', {
        'word/document.xml': (xml) =>
          xml
            .replace('<w:document', '<!DOCTYPE d [<!ENTITY a SYSTEM "file:///etc/passwd">]>$&')
            .replace('<w:t>', '$&&a;'),
      }),
      '内容不正常',
    ],
    [
      'bomb.docx',
      changed('ferry.docx', { 'word/document.xml': (xml) => xml + ' '.repeat(70 * 2 ** 20) }),
      '大得不正常',
    ],
    [
      'bomb.epub',
      changed('ferry.epub', { 'OEBPS/sections/section0002.xhtml': (page) => page + '<br/>'.repeat(4 * 2 ** 20) }),
      '大得不正常',
    ],
  ];
  // The 23 cases get the prefixes 10 to 32. As these are equally long, no name is the beginning of
  // another, although several files are called ferry.
  const named = cases.map(([name, content, message], index) => ({ name: `${index + 10} ${name}`, content, message }));
  const sources = Object.fromEntries(named.map(({ name, content }) => [name, content]));
  const { page } = await startWith({ ...sources, 'sound.docx': fixture('ferry.docx') });
  for (const { name, message } of named) {
    // A good file is opened before each bad one. It shows that the program still works, and it
    // clears the last failure, which could otherwise be taken for the next.
    await openSource(page, 'sound');
    await page.locator('.doc-section').waitFor();
    await openSource(page, name);
    // A soft check lets the loop go on, so one run reports every file with a wrong message.
    expect.soft(await page.locator('.doc-failure').textContent(), name).toContain(message);
  }
}, 120_000);

it('follows the links and contents of a book, and runs nothing in it', async () => {
  // In the link %30 is an encoded 0, so it leads to section0003.xhtml once decoded. The empty
  // anchor closes itself, which XHTML allows but an HTML parser would ignore, drawing the text
  // after it into the anchor.
  const added = `<script>document.title = 'hit'</script><img src="../images/none.png" onerror="document.title = 'hit'"/>
    <style>.thought { font-style: italic; position: fixed }</style>
    <p class="thought"><a id="start"/>Not a link. <a href="../sections/section%30003.xhtml#end">To the end</a></p>`;
  const book = changed('ferry.epub', {
    'OEBPS/sections/section0002.xhtml': (page) => page.replace(/<body[^>]*>/, `$&${added}`),
    'OEBPS/sections/section0003.xhtml': (page) => page.replace('</body>', '<p id="end">The end</p></body>'),
  });
  const { page } = await startWith({ 'ferry.epub': book });
  await openSource(page, 'ferry');
  // The locator must match a single image, so this also fails if the added one with the missing
  // source is kept.
  await soon(() => page.locator('.doc-inner img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(160);
  // The id has gained a prefix for its section, which keeps equal ids of different sections apart.
  // The empty text shows that the anchor was closed where it should be.
  expect(await texts(page, '#s1-start')).toEqual(['']);
  // The rule of the book arrives as an inline style, reduced to the font style; its fixed position
  // is dropped.
  expect(await page.getByText('Not a link').getAttribute('style')).toBe('font-style: italic;');
  await page.getByRole('link', { name: 'To the end' }).click();
  await soon(() => boxInSight(page, 'The end')).not.toBeNull();
  await page.getByRole('button', { name: '目录 / 大纲' }).click();
  await page.getByRole('complementary').getByRole('button', { name: '水与船', exact: true }).click();
  await soon(() => boxInSight(page, 'Not a link')).not.toBeNull();
  expect(await page.title()).not.toBe('hit');
});

it('gets to where a link leads also when the book is replaced on the way', async () => {
  const book = changed('ferry.epub', {
    'OEBPS/sections/section0002.xhtml': (page) =>
      page.replace(/<body[^>]*>/, '$&<p><a href="section0003.xhtml#end">To the end</a></p>'),
    'OEBPS/sections/section0003.xhtml': (page) => page.replace('</body>', '<p id="end">The end</p></body>'),
  });
  const { page, sandbox } = await startWith({ 'ferry.epub': book });
  await openSource(page, 'ferry');
  const link = page.getByRole('link', { name: 'To the end' });
  // The handle stays with this very element, while the locator would find its successor in the new
  // text.
  const former = await link.elementHandle();
  // The same content is written again: the write alone makes the book load anew, and the link and
  // its target stay valid.
  sandbox.write({ 'data/Library/Books/sources/ferry.epub': book });
  // Its new text then comes in the middle of the way.
  await page.waitForTimeout(200);
  await link.click();
  // Without this check the test could pass although the text was never replaced.
  await soon(() => former!.evaluate((element) => element.isConnected)).toBe(false);
  await soon(() => boxInSight(page, 'The end')).not.toBeNull();
});

it('turns the pages of a book, two at a time where there is room, and keeps the place', async () => {
  const sandbox = createSandbox();
  sandbox.write({ 'ferry.epub': fixture('ferry.epub') });
  const page = await (await startApplication({ sandbox, args: [sandbox.path('ferry.epub')] })).window('ferry.epub');
  // The setting is stored as JSON, hence the inner quotes, and takes effect with the reload below.
  await page.evaluate(() => localStorage.setItem('kq:epub-turning', '"paged"'));
  await page.setViewportSize({ width: 1200, height: 700 });
  await page.reload();
  // Lists the days in view with their left edges; equal edges mean the same column. The space
  // before 天 keeps day 1 from matching day 11.
  const days = async () => {
    const boxes = await Promise.all(Array.from({ length: 100 }, (_, n) => boxInSight(page, `第 ${n + 1} 天`)));
    return boxes.flatMap((box, n) => (box ? [{ day: n + 1, left: Math.round(box.left) }] : []));
  };
  const next = page.getByRole('button', { name: '下一页' });
  const read: number[] = [];
  // Pages are read after each turn, so the opening one is not counted and must hold no day.
  while (await next.isEnabled()) {
    await next.click();
    read.push(...(await days()).map(({ day }) => day));
  }
  // Each day comes once and in order, so no turn skips a line or shows one twice.
  expect(read).toEqual(Array.from({ length: 100 }, (_, n) => n + 1));

  while (!(await boxInSight(page, '第 30 天'))) await page.locator('.doc-view').press('ArrowLeft');
  const spread = await days();
  // Two different left edges mean two pages side by side.
  expect(new Set(spread.map(({ left }) => left)).size).toBe(2);
  const first = `第 ${spread[0]!.day} 天`;
  await page.setViewportSize({ width: 500, height: 700 });
  await soon(async () => new Set((await days()).map(({ left }) => left)).size).toBe(1);
  // The narrow window has room for one page, and it has to be the one with the first day of the
  // former spread.
  await soon(() => boxInSight(page, first)).not.toBeNull();

  await page.getByRole('button', { name: '搜索', exact: true }).click();
  await page.getByPlaceholder('在原文中搜索').fill(LAST);
  await soon(() => boxInSight(page, LAST)).not.toBeNull();
}, 90_000);

it('leaves the keys to the page while the contents, the search or the colours for a selection stand beside it', async () => {
  const { page } = await startWith({ 'ferry.epub': fixture('ferry.epub') });
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await openSource(page, 'ferry');
  await page.locator('.doc-section').first().waitFor();
  const search = page.getByPlaceholder('在原文中搜索');
  const isSearching = () => search.evaluate((field) => field === document.activeElement);
  const toggleSearch = () => page.getByRole('toolbar').getByRole('button', { name: '搜索', exact: true }).click();
  const card = page.locator('.map-card', { hasText: LAST });
  const green = page.getByRole('button', { name: '绿' });
  // The search must be open with the sentence entered, since that brings it into view. It is
  // closed before the measuring, and the function returns with the colours standing beside the
  // selection.
  const select = async () => {
    await soon(() => boxInSight(page, LAST)).not.toBeNull();
    await toggleSearch();
    const { left, right, middle } = (await boxInSight(page, LAST))!;
    await page.mouse.move(left + 1, middle);
    await page.mouse.down();
    await page.mouse.move(right - 1, middle, { steps: 4 });
    await page.mouse.up();
    await green.waitFor();
  };
  await page.keyboard.press('Control+f');
  await search.fill(LAST);
  await select();
  await green.click();
  await card.waitFor();

  await page.getByRole('button', { name: '目录 / 大纲' }).click();
  await card.click();
  // The contents are still open here, yet the key has to reach the card just clicked.
  await page.keyboard.press('Delete');
  await card.waitFor({ state: 'detached' });
  await page.keyboard.press('Control+z');
  await card.waitFor();
  // The first round opens the search. In the second it is open already, and the key has to bring
  // the focus back to the field instead of closing it.
  for (let time = 0; time < 2; time++) {
    await card.click();
    await page.keyboard.press('Control+f');
    await soon(isSearching).toBe(true);
  }
  await select();
  // The deletion was undone before, so this takes back the making of the card, although the
  // colours are showing.
  await page.keyboard.press('Control+z');
  await card.waitFor({ state: 'detached' });
}, 90_000);
