/*
 * Opens PowerPoint decks in the running application and compares its two views, 原样 with drawn
 * slides and 文字 with headings and text. The tests go from plain reading, through search, cards and
 * a restart, to damaged files and a deck full of hostile markup. Since pages render and scroll in
 * their own time, most steps wait for a state through soon, and a view is used only after switchTo
 * has seen its first element.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { createSandbox, startApplication } from '../harness/index.ts';
import { boxInSight, fixture, openSource, startWith } from '../office/steps.ts';
import { changedDeck, deck, longDeck } from './decks.ts';

const soon = <T>(value: () => T) => expect.poll(value, { timeout: 20_000 });
const texts = (page: Page, selector: string) => page.locator(`.doc-inner ${selector}`).allTextContents();
/**
 * Reads the text under a named CSS highlight. Highlights add no elements to the page, so no
 * selector finds them; a name that is not registered gives an empty list.
 */
const marked = (page: Page, name: string) =>
  page.evaluate((highlight) => ([...(CSS.highlights.get(highlight) ?? [])] as Range[]).map(String), name);

/**
 * Returns only when the first slide or the first heading is there, so that what follows does not
 * read the view being left.
 */
async function switchTo(page: Page, name: '原样' | '文字'): Promise<void> {
  await page.getByRole('toolbar').getByRole('button', { name, exact: true }).click();
  await page
    .locator(name === '原样' ? '.pptx-slide' : '.doc-section > h2')
    .first()
    .waitFor();
}

it.each(['libreoffice', 'pandoc'] as const)('opens a deck by %s on its own, as slides and as text', async (writer) => {
  const sandbox = createSandbox();
  sandbox.write({ 'ferry.pptx': deck(writer) });
  const page = await (await startApplication({ sandbox, args: [sandbox.path('ferry.pptx')] })).window('ferry.pptx');
  await soon(() => page.locator('.pptx-slide').count()).toBe(6);
  // Positions are compared as shares of the slide, which keeps them independent of zoom and window
  // size.
  const slide = (await page.locator('.pptx-slide').nth(4).boundingBox())!;
  const picture = (await page.locator('.pptx-slide img').boundingBox())!;
  // Where LibreOffice prints it.
  expect((picture.x - slide.x) / slide.width).toBeCloseTo(0.264, 2);
  // One digit of precision allows a difference below 0.05, so from about 0.51 to 0.61.
  expect(picture.height / slide.height).toBeCloseTo(0.56, 1);
  expect(await texts(page, '.pptx-notes')).toEqual(['备注先问大家坐过渡船没有。']);
  // Kept from the slides, to show that the other view has the same words in the same order.
  const words = await texts(page, '.doc-section');

  await switchTo(page, '文字');
  await soon(() => texts(page, '.doc-section')).toEqual(words);
  expect(await texts(page, 'h2')).toEqual(['渡口的水文', '水速 Current', '过河 Crossing', '水位表', '河面', '两岸']);
  expect(await texts(page, 'ul ul li')).toEqual(['上游融雪', 'Rain in the hills']);
  // Three rows of three cells, read row by row; the empty ones must stay, or later cells would
  // move into the wrong column.
  expect(await texts(page, ':is(th, td)')).toEqual(['月份', '水位', '说明', '三月', '', '涨水', '九月', '2.1', '']);
  expect((await texts(page, 'annotation')).at(-1)).toMatch(/^t=\\frac\{d\}\{\\sqrt/);
  // An image has a natural width of 0 until it is loaded and decoded, so this also proves that its
  // data arrived.
  await soon(() => page.locator('.doc-inner img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(240);
});

it('finds a sentence, makes cards in both views, and leads to them in both after a restart', async () => {
  // Titles repeat every six slides behind a running number: 54 gives (54 - 1) % 6 + 1 = 6, so "54.
  // 两岸", and 27 gives 3, so "27. 过河".
  const application = await startWith({ 'long.pptx': longDeck(60) });
  let { page } = application;
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await openSource(page, 'long');
  await page.locator('.pptx-slide').first().waitFor();
  const cards = [
    ['原样', '54. 两岸'],
    ['文字', '27. 过河'],
  ] as const;
  for (const [view, title] of cards) {
    await switchTo(page, view);
    const search = page.getByRole('toolbar').getByRole('button', { name: '搜索', exact: true });
    await search.click();
    await page.getByPlaceholder('在原文中搜索').fill(title);
    // Waits until the search stands on the title, since the mouse below needs it in sight.
    await soon(() => marked(page, 'kq-search-cur')).toEqual([title]);
    await search.click();
    const { left, right, middle } = (await boxInSight(page, title))!;
    // Drags from one pixel inside the left edge to one inside the right, so that the selection
    // takes in the title and not its neighbours.
    await page.mouse.move(left + 1, middle);
    await page.mouse.down();
    await page.mouse.move(right - 1, middle, { steps: 4 });
    await page.mouse.up();
    await page.getByRole('button', { name: '绿' }).click();
    await page.locator('.map-card', { hasText: title }).waitFor();
  }

  // The restart brings a new page, so the media setting has to be made again. The headings appear
  // without a switch because 文字 was the last view in use.
  ({ page } = await application.restart());
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.locator('.doc-section > h2').first().waitFor();
  for (const view of ['原样', '文字'] as const) {
    await switchTo(page, view);
    // 27 was the last place visited, both before the restart and at the end of each round below.
    await soon(() => boxInSight(page, '27. 过河')).not.toBeNull();
    for (const [, title] of cards) {
      // The title must be out of sight first, or the click on its card would prove nothing.
      expect(await boxInSight(page, title)).toBeNull();
      await page.locator('.map-card', { hasText: title }).click();
      await soon(() => boxInSight(page, title)).not.toBeNull();
    }
    // Sorted, because the order of the ranges in a highlight does not matter here.
    await soon(async () => (await marked(page, 'kq-mark-green')).sort()).toEqual(['27. 过河', '54. 两岸']);
  }
  await switchTo(page, '原样');
  // The narrow window hides the sidebar and lays the slides out anew; the place must survive that.
  await page.setViewportSize({ width: 420, height: 800 });
  await page.locator('.sidebar').waitFor({ state: 'hidden' });
  await soon(() => boxInSight(page, '27. 过河')).not.toBeNull();
}, 120_000);

it('says what is wrong with a file, and shows the sound slides of a damaged one', async () => {
  const SLIDE = 'ppt/slides/slide2.xml';
  // A zip file has its directory at the end, so the first 20,000 bytes lack it. The letter is a
  // sound zip file with the wrong content, and the bomb has 40 MiB of spaces in one slide, which
  // pack into very little.
  const cases: [name: string, content: string | Uint8Array, message: string][] = [
    ['cut', deck('pandoc').subarray(0, 20_000), '不完整或已损坏'],
    ['locked', fixture('locked.docx'), '密码保护'],
    ['empty', '', '是空的'],
    ['words', 'Just words', '不是有效的 PowerPoint（.pptx）文件'],
    ['letter', fixture('ferry.docx'), '不是有效的 PowerPoint（.pptx）文件'],
    ['bomb', changedDeck({ [SLIDE]: (xml) => xml + ' '.repeat(40 * 2 ** 20) }), '大得不正常'],
  ];
  const sources = Object.fromEntries(cases.map(([name, content]) => [`${name}.pptx`, content]));
  // Only the XML of the second slide breaks off, after 900 characters; the zip file around it is
  // whole.
  const { page } = await startWith({ ...sources, 'torn.pptx': changedDeck({ [SLIDE]: (xml) => xml.slice(0, 900) }) });
  for (const [name, , message] of cases) {
    await openSource(page, name);
    // A soft expectation lets the remaining cases run, and the name tells which one failed.
    expect.soft(await page.locator('.doc-failure').textContent(), name).toContain(message);
    // A readable deck after each failure shows that the reader recovers. Five of its six slides
    // are drawn.
    await openSource(page, 'torn');
    await soon(() => page.locator('.pptx-slide').count()).toBe(5);
  }
  // Sections count from 0, so this is slide 2, where a message takes the place of the content.
  expect(await texts(page, '[data-section="1"]')).toEqual(['这一页已损坏，读不出来']);
}, 90_000);

it('lets nothing in a deck run, call home or cover the window', async () => {
  // Keeps the XML well formed; its parser turns the entities back, and the raw characters reach
  // the application.
  const escaped = (text: string) => text.replaceAll('<', '&lt;').replaceAll('"', '&quot;');
  // One string tries to break out of a quoted style value, an attribute and the text of an
  // element.
  const attack = escaped(
    `x\\';position:fixed;background:url(https://example.org/a)"><img src=x onerror="document.title='hit'">`,
  );
  // The box begins far above and left of the slide and is far larger than it, so without clipping
  // it would cover the window.
  const shape = `<p:sp><p:spPr><a:xfrm><a:off x="-99999999" y="-99999999"/><a:ext cx="999999999" cy="999999999"/></a:xfrm>
    <a:prstGeom prst="${attack}"/><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></p:spPr><p:txBody><a:bodyPr anchor="${attack}"/>
    <a:p><a:pPr algn="${attack}"><a:buChar char="${attack}"/></a:pPr><a:r><a:rPr sz="9999999"><a:latin typeface="${attack}"/>
    <a:hlinkClick r:id="run"/></a:rPr><a:t>${attack}</a:t></a:r></a:p></p:txBody></p:sp>
    <p:pic><p:blipFill><a:blip r:embed="far" r:link="far"/></p:blipFill><p:spPr><a:xfrm><a:ext cx="99999" cy="99999"/></a:xfrm></p:spPr></p:pic>`;
  const rels = Object.entries({ run: "javascript:document.title='hit'", far: 'https://example.org/a.png' }).map(
    ([id, target]) => `<Relationship Id="${id}" Type="x" Target="${target}" TargetMode="External"/>`,
  );
  // The shape is inserted through a function, whose result is taken literally; the relationships
  // use $& to put the closing tag back.
  const { page } = await startWith({
    'hostile.pptx': changedDeck({
      'ppt/slides/slide1.xml': (xml) => xml.replace('</p:spTree>', () => `${shape}</p:spTree>`),
      'ppt/slides/_rels/slide1.xml.rels': (xml) => xml.replace('</Relationships>', `${rels.join('')}$&`),
    }),
  });
  // Listening starts before the deck opens, so that an early request is not missed.
  const asked: string[] = [];
  page.on('request', (request) => request.url().includes('example.org') && asked.push(request.url()));
  await openSource(page, 'hostile');
  for (const view of ['原样', '文字'] as const) {
    await switchTo(page, view);
    const first = page.locator('.doc-section').first();
    // The markup has to be there as readable text, while the next check finds no image or link
    // made from it.
    expect(await first.textContent()).toContain('<img src=x');
    expect(await first.locator('img, a').count()).toBe(0);
    // Looks 8 pixels left of the section: if the element there belongs to it, something sticks
    // out. Pointer events are switched on first, because elementFromPoint passes over elements
    // without them.
    const escapes = await first.evaluate((section) => {
      const { left, top } = section.getBoundingClientRect();
      const isFixed = [...section.querySelectorAll('*')].some((one) => getComputedStyle(one).position === 'fixed');
      for (const one of section.querySelectorAll<HTMLElement>('*')) one.style.pointerEvents = 'auto';
      return isFixed || section.contains(document.elementFromPoint(left - 8, top + 20));
    });
    expect(escapes).toBe(false);
  }
  expect([await page.title(), asked]).toEqual([expect.not.stringContaining('hit'), []]);
});
