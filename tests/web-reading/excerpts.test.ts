/*
 * Takes a page from a small test site through the web reader: text and a picture become cards,
 * cards lead back to their passages, and links, changed content, search and an untitled source
 * follow. The steps share one application and one site and depend on their order. `pages` stays in
 * the test's hands, so a step can replace an entry and have the site serve something else. `MARKS`
 * and `inSight` are source text for `site.run`, which evaluates it inside the page to read the
 * highlights there.
 */
import { readdirSync, readFileSync } from 'node:fs';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { bookWith, openBook } from '../harness/book.ts';
import { startApplication, step } from '../harness/index.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';
import { boxIn, button, soon } from './steps.ts';

/**
 * The alternative text closes a formula with its dollar sign and goes on with an image address.
 * The card must show a formula and no image, and the search step checks that the address was never
 * requested.
 */
const FORMULA = '<math alttext="x^2$ ![](http://site.test/beacon)"><mi>x</mi></math>';
/**
 * Text in a closed shadow root, on both sides of the passage on `/next`. It must not get into the
 * quote, which is expected to be just "On the far bank."
 */
const TRANSLATION = '<span><template shadowrootmode=closed>译文</template></span>';
/**
 * The passage mixes escaped markup, a hidden word and a formula. The song lies 3000 pixels further
 * down, so it shows only after scrolling.
 */
const article = (before = '') => `<body style="font:16px/1.6 serif;margin:20px">${before}<h1>The ferry</h1>
  <p><a href=/next target=_blank>Onward</a><p><img src=/boat width=80 height=40>
  <p><span id=passage>Mist &lt;b&gt;<span hidden>unseen</span> lay on ${FORMULA} the river.</span>
  <p style="margin:3000px 0">The boatman's song, heard once.`;
const MARKS = '[...CSS.highlights].flatMap(([name, ranges]) => name === "kq-flash" ? [] : [...ranges].map(String))';
/**
 * True when a highlight containing the text has its top edge inside the window. The text goes
 * between double quotes, so it must not contain any.
 */
const inSight = (text: string) => `[...CSS.highlights.values()].flatMap((ranges) => [...ranges]).some((range) => {
  const { top } = range.getBoundingClientRect();
  return String(range).includes("${text}") && top > 0 && top < innerHeight;
})`;

it('excerpts from a live page, whose cards lead back to their passages when it has changed', async () => {
  // Twice the size at which the article shows it. The excerpt is expected to be 160 wide, the
  // picture's own width and not that on the page.
  const boat = await sharp({ create: { width: 160, height: 80, channels: 3, background: 'teal' } })
    .jpeg()
    .toBuffer();
  const pages: Parameters<typeof startSite>[0] = {
    '/moved': (_, response) => response.writeHead(302, { Location: '/' }).end(),
    '/boat': (_, response) => response.writeHead(200, { 'Content-Type': 'image/jpeg' }).end(boat),
    '/': article(),
    '/next': `<title>Far: bank</title><p style="margin:80px 20px"><span id=passage>${TRANSLATION}On the far bank.${TRANSLATION}</span>`,
  };
  const site = await startSite(pages);
  // Start and end are both 0, so it is the quote that has to lead to the passage.
  const quoted = (quote: string) =>
    `source: sources/Ferry.weblink\nanchor: {type: doc, section: 0, start: 0, end: 0, quote: "${quote}"}`;
  const links = {
    'sources/Ferry.weblink': JSON.stringify({ url: site.url('/moved'), title: 'Ferry' }),
    'sources/site.test-next.weblink': JSON.stringify({ url: site.url('/next'), title: '' }),
  };
  const files = bookWith(links, [
    { title: 'Book' },
    { title: 'Song', fields: quoted('the boatman’s song heard once') },
    { title: 'Gone', fields: quoted('Words that were never there') },
  ]);
  const { page, sandbox } = await startApplication({ env: SITE_HOSTS, files });
  await page.setViewportSize({ width: 1500, height: 860 });
  await openBook(page, 'Ferry.weblink');
  const card = (hasText: string) => page.locator('.map-card', { hasText });
  const folder = (name: string) => sandbox.path(`data/Library/Book/${name}`);
  // Reads the folder anew at each call, so that polling sees cards written in the meantime.
  const saved = () => readdirSync(folder('cards')).map((name) => readFileSync(folder(`cards/${name}`), 'utf8'));
  async function excerpt(path: string): Promise<void> {
    const { left, right, top } = await boxIn(page, site, path, '#passage');
    // Starts just inside the first letter and ends 5 pixels past the last, 8 pixels below the top.
    // This needs the passage to fit on one line, which the wide window provides.
    await page.mouse.move(left + 1, top + 8);
    await page.mouse.down();
    await page.mouse.move(right + 5, top + 8, { steps: 4 });
    await page.mouse.up();
    await button(page, '绿').click();
    await button(page, '绿').waitFor({ state: 'hidden' });
  }

  await step('excerpts a passage', async () => {
    await soon(() => site.run('/', MARKS)).toEqual(["The boatman's song, heard once"]);
    await excerpt('/');
    await card('the river').locator('.katex').waitFor();
    // The escaped tag and the address in the formula must not become elements of the card.
    expect(await card('the river').locator('b, img').count()).toBe(0);
    expect(await card('the river').innerText()).toContain('Mist <b> lay on');
    await soon(() => site.run('/', inSight('Mist'))).toBe(true);
  });

  await step('excerpts a picture', async () => {
    const picture = await boxIn(page, site, '/', 'img');
    await page.mouse.click(picture.left + 10, picture.top + 10, { button: 'right' });
    await page.getByRole('menuitem', { name: '摘录图片' }).click();
    await page.locator('.map-card img').waitFor();
    expect(await sharp(folder(`assets/${readdirSync(folder('assets'))[0]}`)).metadata()).toMatchObject({
      format: 'png',
      width: 160,
    });
  });

  await step('goes from cards to passages', async () => {
    const passage = await boxIn(page, site, '/', '#passage');
    await page.mouse.click(passage.left + 10, passage.top + 8);
    await page.locator('.map-node.selected', { hasText: 'the river' }).waitFor();
    await card('Song').click();
    await soon(() => site.run('/', inSight('boatman'))).toBe(true);
    await card('Gone').click();
    await page.getByText('网页里找不到这段原文了').waitFor();
  });

  await step('excerpts from the next page', async () => {
    await site.run('/', 'scrollTo(0, 0)');
    const link = await boxIn(page, site, '/', 'a');
    // The link asks for a new tab, but the button that leads back shows that the reader itself
    // followed it.
    await page.mouse.click(link.left + 5, link.top + 5);
    await button(page, '回到存下的网页').waitFor();
    await excerpt('/next');
    // Just one card carries an address of its own, the one from `/next`. Those from the source's
    // own page have none.
    await soon(() => saved().filter((text) => text.includes('url:'))).toEqual([
      expect.stringContaining(site.url('/next')),
    ]);
  });

  await step('finds the passages in a changed page', async () => {
    // The preface pushes the passage down by 2500 pixels, so a position over 1000 shows that the
    // page was scrolled to the passage's new place.
    pages['/'] = article('<p style="height:2500px">A new preface');
    await card('the river').click();
    await soon(() => site.run('/', `scrollY > 1000 && ${inSight('Mist')}`)).toBe(true);
    await card('far bank').click();
    await soon(() => page.locator('.web-reader-address').innerText()).toContain('/next');
    await soon(() => site.run('/next', MARKS)).toEqual(['On the far bank.']);
  });

  await step('searches the page', async () => {
    await page.locator('.guest-keys').focus();
    await page.keyboard.press('Control+f');
    await page.keyboard.type('bank');
    await page.getByText('1 / 1').waitFor();
    expect(site.requests.join()).not.toContain('beacon');
  });

  await step('opens a page without a title', async () => {
    await openBook(page, 'site.test-next.weblink');
    // The source has an empty title and takes that of the page, "Far: bank". The colon becomes a
    // hyphen in the file name.
    await page.locator('[data-source="sources/Far- bank.weblink"]').waitFor({ timeout: 60_000 });
    await soon(() => page.locator('.web-reader-address').innerText()).toContain('/next');
  });
});
