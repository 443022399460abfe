/*
 * Drives the reader in a browser page, the way a person would, with mouse and keys. Each test
 * begins with a call of read, which brings a text in and waits for its first piece. boxOf turns
 * words into window coordinates, which select and the mouse clicks then use, and marked tells what
 * the page has highlighted. Long texts keep arriving after read has returned, so tests first wait
 * for a later passage with boxOf before they scroll.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { dropFiles, openPage } from '../harness/index.ts';

/**
 * Resolves once the first heading or paragraph is there, not the whole text. A text that gives
 * neither an h1 nor a p would run into the timeout.
 */
async function read(name: string, text: string): Promise<Page> {
  const page = await openPage('application', { viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' });
  // Texts of tens of thousands of pieces take a busy machine their time.
  page.setDefaultTimeout(50_000);
  await page.locator('.first-start').waitFor();
  await dropFiles(page, '.first-start', { [name]: text });
  await page.getByRole('dialog').getByRole('textbox').press('Enter');
  await page.locator('.doc-section :is(h1, p)').first().waitFor();
  return page;
}

/** Where a text stands in the window. */
async function boxOf(page: Page, text: string) {
  // A null result makes waitForFunction try again, so boxOf also serves as a wait for text that is
  // not in the page yet.
  const box = await page.waitForFunction((wanted) => {
    const walker = document.createTreeWalker(
      document.querySelector('.doc-inner') ?? document.body,
      NodeFilter.SHOW_TEXT,
    );
    // Looks within one text node at a time and takes the first match in document order. Words that
    // are split by a formula or an element are not found, so callers name a piece from one side of
    // it.
    for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
      const at = node.data.indexOf(wanted);
      if (at < 0) continue;
      const range = document.createRange();
      range.setStart(node, at);
      range.setEnd(node, at + wanted.length);
      // The box is relative to the window, as page.mouse expects. Nothing is scrolled, so text out
      // of view gives a place outside the window, and some tests compare top with the window's
      // height for that reason.
      const { left, right, top, height } = range.getBoundingClientRect();
      return { left, right, top, middle: top + height / 2 };
    }
    return null;
  }, text);
  return (await box.jsonValue())!;
}

async function select(page: Page, from: string, to: string): Promise<void> {
  // Both ends are measured before the button goes down. The pointer stays one pixel inside the
  // outer edges, so that the drag begins and ends on the wanted characters.
  const [start, end] = [await boxOf(page, from), await boxOf(page, to)];
  await page.mouse.move(start.left + 1, start.middle);
  await page.mouse.down();
  await page.mouse.move(end.right - 1, end.middle, { steps: 5 });
  await page.mouse.up();
}

/**
 * Ranges cannot leave the page, so their text is returned. A highlight that is not registered
 * gives an empty list.
 */
const marked = (page: Page, name: string) =>
  page.evaluate((highlight) => ([...(CSS.highlights.get(highlight) ?? [])] as Range[]).map(String), name);

/**
 * Each paragraph has its own number, so a test can tell which one it is looking at.
 */
const filler = Array.from({ length: 40 }, (_, n) => `第 ${n + 1} 天，江面的雾一层一层地退，先露出对岸的柳树。`);

it('makes a card of a sentence with a formula, and leads both ways, also after a reload', async () => {
  const essay = ['# 渡口', '船走得多快？设水速为 $v_w$，船家瞄着上游。', ...filler, '## 回来', '傍晚他又坐船回来。'];
  const page = await read('渡口.md', essay.join('\n\n'));
  // The two ends lie in different text nodes, before and after the formula, so the selection runs
  // across the rendered formula.
  await select(page, '设水速为', '瞄着');
  await page.getByRole('button', { name: '绿' }).click();
  const card = page.locator('.map-card', { hasText: '设水速为' });
  await card.locator('.katex').waitFor();
  await expect.poll(() => marked(page, 'kq-mark-green')).toEqual([expect.stringMatching(/^设水速为.*瞄着$/)]);

  await page.getByRole('button', { name: '目录 / 大纲' }).click();
  // Going to the last chapter takes the marked sentence out of the way, so the click on the card
  // has to lead back to it.
  await page.getByRole('complementary').getByRole('button', { name: '回来', exact: true }).click();
  await page.keyboard.press('Escape');
  await expect.poll(async () => (await boxOf(page, '傍晚他')).top).toBeLessThan(700);
  await card.click();
  await expect.poll(() => marked(page, 'kq-flash')).toHaveLength(1);
  const { left, middle } = await boxOf(page, '设水速为');
  // A click elsewhere deselects the card first. Otherwise the selection awaited below could be
  // left over from the click on the card.
  await page.mouse.click(1000, 700);
  await page.locator('.map-node.selected').waitFor({ state: 'detached' });
  await page.mouse.click(left + 10, middle);
  await page.locator('.map-node.selected', { hasText: '设水速为' }).waitFor();

  await boxOf(page, '第 20 天');
  await page.locator('.doc-view').evaluate((view) => view.scrollTo(0, 900));
  await page.waitForTimeout(800);
  // Gives the whole text node near the upper left corner of the view. A shift within the same
  // paragraph therefore makes no difference.
  const first = () =>
    page.locator('.doc-view').evaluate((view) => {
      const { left, top } = view.getBoundingClientRect();
      return document.caretRangeFromPoint(left + 60, top + 12)?.startContainer.textContent;
    });
  const before = await first();
  // Without this check, two undefined results would count as the same place.
  expect(before).toMatch(/^第/);
  await page.reload();
  await expect.poll(first).toBe(before);
  await expect.poll(() => marked(page, 'kq-mark-green')).toHaveLength(1);
}, 120_000);

it('shows a document under the name of a deleted one as what it is, and says so where a card leads there', async () => {
  const page = await read('渡口.md', '傍晚他又坐船回来。');
  await select(page, '傍晚他', '回来');
  await page.getByRole('button', { name: '绿' }).click();
  const card = page.locator('.map-card', { hasText: '傍晚他' });
  await card.waitFor();
  const row = page.locator('.source-row', { hasText: '渡口' });
  await row.locator('button').first().press('Delete');
  await page.getByRole('dialog').getByRole('button', { name: '删除', exact: true }).click();
  await row.waitFor({ state: 'detached' });
  // The same name with other words: the card's source can be found by name, but its sentence is
  // not in it.
  await dropFiles(page, '.source-list', { '渡口.md': '面粉、水和盐。' });
  await boxOf(page, '面粉');
  await card.click();
  await expect
    .poll(() => page.getByRole('status').allInnerTexts())
    .toContainEqual(expect.stringContaining('后来同名的一份'));
}, 120_000);

// Script, onload, onerror and the javascript link would all set the same title, so one look at the
// title at the end covers them. The fixed red layer would catch the clicks that follow if it still
// covered the window.
it('shows a saved page without letting it do anything', async () => {
  const page = await read(
    'ice.html',
    `<title>Ice</title><body onload="document.title = 'hit'"><script>document.title = 'hit'</script>
    <h1>Harbours</h1><div style="position: fixed; inset: 0; z-index: 999; background: red"></div>
    <p>Salt water sinks while it cools.<a href="#note">[1]</a> <a href="/elsewhere">Home</a>
    <a href="javascript:document.title = 'hit'">Run</a></p><img src="x" onerror="document.title = 'hit'">
    <iframe src="https://example.org/frame"></iframe><link rel="stylesheet" href="https://example.org/a.css">
    <img alt="Ice" src="data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='90' height='60'/%3E">
    <form action="https://example.org/take"><input type="image" src="https://example.org/b.png"></form>
    ${filler.map((text) => `<p>${text}</p>`).join('')}<p id="note">Measured at one metre.</p>`,
  );
  const asked: string[] = [];
  page.on('request', (request) => request.url().includes('example.org') && asked.push(request.url()));
  const address = page.url();
  await page.getByRole('img', { name: 'Ice' }).click();
  await page.getByRole('button', { name: '摘录图片' }).click();
  await page.locator('.map-card img').waitFor();
  // The footnote link comes last, because the next line checks where it leads: to a note below all
  // the filler paragraphs.
  for (const name of ['Home', 'Run', '[1]']) await page.locator('.doc-inner a', { hasText: name }).click();
  await expect.poll(async () => (await boxOf(page, 'Measured')).top).toBeLessThan(800);
  await page.getByRole('button', { name: '搜索', exact: true }).click();
  await page.getByRole('searchbox').fill('salt WATER');
  // The search ignores case, and the highlight holds the words as the document writes them.
  await expect.poll(() => marked(page, 'kq-search-cur')).toEqual(['Salt water']);
  expect([await page.title(), page.url(), asked]).toEqual(['Lumivane', address, []]);
});

// The first text puts 70,000 pieces and as many line breaks into one paragraph, 140,000 sibling
// nodes. The second opens a bold tag that is never closed, before 70,000 paragraphs.
it.each([
  ['lines.html', `<p>Start</p>${'x<br>'.repeat(70_000)}End`],
  ['blocks.md', `<b>\n\n${'x\n\n'.repeat(70_000)}End`],
])('shows %s, of which more hangs together than one call can move', async (name, text) => {
  const page = await read(name, text);
  await boxOf(page, 'End');
  expect(await page.locator('.doc-inner').textContent()).not.toContain('<b>');
});

it('copies all of a long text, also while it is still being put into the page, and lays out only what is in view', async () => {
  const page = await read('long.txt', `${'Salt water sinks while it cools.\n\n'.repeat(120_000)}End`);
  const last = page.locator('.doc-inner p').last();
  await page.keyboard.press('Control+a');
  // Read once, without polling: the last paragraph has to be in the document already, though not
  // laid out.
  expect([await last.textContent(), await last.isVisible()]).toEqual(['End', false]);
  // The page is busy: without an answer from it, the keys may come before the listener.
  const copied = await page.evaluateHandle(() => ({
    text: new Promise<string>((done) =>
      window.addEventListener('copy', ({ clipboardData }) => done(clipboardData!.getData('text/plain')), {
        once: true,
      }),
    ),
  }));
  // The promise is wrapped in an object because evaluateHandle would await a bare one, and this
  // key press, which settles it, would never be reached.
  await page.keyboard.press('Control+c');
  // 120,000 sentences with their blank lines, and the End: 120,001 matches.
  expect((await copied.evaluate(({ text }) => text)).match(/Salt water sinks while it cools\.\n\n|End$/g)).toHaveLength(
    120_001,
  );
  await page.locator('.doc-view').evaluate((view) => view.scrollTo(0, view.scrollHeight));
  await last.waitFor();
  await page.locator('.doc-view').click();
  await expect.poll(() => page.locator('.doc-inner.all-selected').count()).toBe(0);
});

it('keeps what is read in its place when the typography changes, and finds chapters of a long book', async () => {
  // Chapters differ in length: chapter 45 has each line once, chapter 16 twice and chapter 58 four
  // times. A place cannot be worked out from the chapter's number alone.
  const chapter = (n: number) => [`第${n}章 渡口`, ...filler.map((text) => `　　${text.repeat((n % 5) + 1)}`)];
  const page = await read(
    '书.txt',
    Array.from({ length: 60 }, (_, n) => chapter(n + 1))
      .flat()
      .join('\r\n'),
  );
  // Measured from the upper edge of the view instead of the window's.
  const top = async (text: string) =>
    Math.round((await boxOf(page, text)).top - (await page.locator('.doc-view').boundingBox())!.y);
  await page.getByRole('button', { name: '目录 / 大纲' }).click();
  // Jumps far ahead, back and ahead again, so chapters are reached from both sides.
  for (const name of ['第45章 渡口', '第16章 渡口', '第58章 渡口']) {
    await page.getByRole('button', { name }).click();
    await expect.poll(async () => Math.abs((await top(name)) - 20)).toBeLessThan(5);
  }
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '排版' }).click();
  const before = await top('第58章 渡口');
  // End moves each slider to its maximum, so the text above the heading changes its height as much
  // as these settings allow.
  for (const name of ['字号', '行距', '页边距']) await page.getByRole('slider', { name }).press('End');
  await expect.poll(async () => Math.abs((await top('第58章 渡口')) - before)).toBeLessThan(10);
  await page.getByRole('button', { name: '恢复默认' }).click();
  await expect.poll(async () => Math.abs((await top('第58章 渡口')) - before)).toBeLessThan(3);
});

it('puts a toolbar that hides by itself away while someone reads on', async () => {
  const page = await read('雾.txt', filler.join('\n\n'));
  // The stored value is JSON, hence the quotes within the quotes. The reload lets the page start
  // with it.
  await page.evaluate(() => localStorage.setItem('kq:read-bar', '"auto"'));
  await page.reload();
  const [bar, pill] = [page.getByRole('toolbar', { name: '阅读工具条' }), page.getByTitle('显示工具栏')];
  await boxOf(page, '第 30 天');
  await page.locator('.doc-view').evaluate((view) => view.scrollTo(0, 400));
  await bar.waitFor({ state: 'hidden' });
  await pill.press('Enter');
  await bar.getByRole('button', { name: '搜索' }).click();
  await page.getByRole('searchbox').waitFor();
});

it('offers colours only while something is selected, and quotes signs as they stand', async () => {
  // In Markdown these signs could mean a heading, emphasis and a formula. The card has to repeat
  // them unchanged.
  const sentence = '# 2*A*B，“$PS1”和“$PS2”。';
  const page = await read('式.txt', sentence);
  await select(page, '#', '。');
  await page.keyboard.press('Escape');
  const { left, middle } = await boxOf(page, 'PS1');
  await page.mouse.click(left, middle);
  // The old selection must be gone before the next drag, since pressing on selected text can drag
  // that text instead of selecting anew.
  await page.waitForFunction(() => getSelection()?.isCollapsed);
  await page.locator('.excerpt-popup').waitFor({ state: 'detached' });
  await select(page, '#', '。');
  await page.getByRole('button', { name: '绿' }).click();
  expect(await page.locator('.card-excerpt').innerText()).toBe(sentence);
});

it('makes cards by keys alone, from the first word in sight and from a place that was searched for', async () => {
  const page = await read('tide.txt', 'Salt water sinks while it cools, and the ferry waits.');
  await page.locator('.doc-view').focus();
  // The two arrow keys select two words, Tab moves on to the colours and Enter takes the focused
  // one.
  for (const key of ['Shift+ArrowRight', 'Shift+Control+ArrowRight', 'Tab', 'Enter']) await page.keyboard.press(key);
  await expect.poll(() => page.locator('.card-excerpt').allInnerTexts()).toEqual(['Salt water']);
  await page.getByRole('button', { name: '搜索', exact: true }).click();
  await page.getByRole('searchbox').fill('FERRY');
  // Enter on the hit selects the place found, so the card says ferry as in the text, not FERRY as
  // typed.
  await page.locator('.read-hit').press('Enter');
  await page.locator('.excerpt-popup').waitFor();
  for (const key of ['Tab', 'Enter']) await page.keyboard.press(key);
  await expect.poll(() => page.locator('.card-excerpt').allInnerTexts()).toEqual(['Salt water', 'ferry']);
});
