/*
 * Plays the model's part against a small test site in three places: Zarize's side pane, browser
 * mode and the assistant beside a book. In each test `ask` puts a question and returns what the
 * model is told, `call` answers with a tool call and returns its result, and `finish` ends the
 * turn with text. A turn has to be finished before the next question, because every tool call
 * answers the model request that is still waiting.
 */
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { book, openBook } from '../assistant/book.ts';
import { newTab, tab } from '../side-pane/steps.ts';
import { answered, composer, openZarize } from '../zarize/steps.ts';
import { button, startWithSite } from './steps.ts';

const pages = {
  '/': '<title>Roses</title><p id=text>Prune in March</p><input aria-label=Bed><a href=/b>Tulips</a>',
  '/b': '<title>Tulips</title>',
};

it('keeps a page alive between Zarize’s pane and browser mode, and tells Zarize what shows there', async () => {
  const { page, site, ask, call, finish } = await startWithSite(pages);
  await openZarize(page);
  await ask('Look it up on site.test');
  await call('open', { url: site.url() });
  await page.locator('.side-pane .guest').waitFor();
  await call('open', { url: site.url('/b'), new_tab: true });
  // The dot stops at a line break, so Roses and Tulips must stand on neighbouring lines in this
  // order.
  expect(await call('tabs')).toMatch(/opened by you\): Roses.*\n.*opened by you\): Tulips/);
  finish('Found.');
  await answered(page, 'Found.');
  await tab(page, 'Tulips').press('Delete');
  await tab(page, 'Roses').click();
  // `text` is the global that the browser makes for the element with that id.
  await site.run('/', 'getSelection().selectAllChildren(text)');

  await page.locator('.mode-switch').getByRole('button', { name: 'Browser' }).click();
  await page.getByText('Roses').first().click();
  await button(page, 'Ask Zarize').click();
  const told = await ask('What is this?');
  expect(told).toMatch(
    /Current tab .*: Roses[\s\S]*selected this text on the page: "Prune in March"[\s\S]*What is this\?$/,
  );
  expect(told).not.toContain('Tulips');
  expect(await call('read')).toContain('Prune in March');
  finish('A rose.');
  await answered(page, 'A rose.');

  await openZarize(page);
  await page.locator('.side-pane .guest').waitFor();
  // A single request for the page shows that moving between pane and browser mode did not load it
  // again.
  expect(site.requests.filter((request) => request === 'site.test/')).toHaveLength(1);
  await newTab(page, 'Browser');
  await page.locator('.side-pane .web-view input:focus').fill(site.url('/b'));
  await page.keyboard.press('Enter');
  await tab(page, 'Tulips').waitFor();
  expect(await ask('And now?')).not.toContain('Browser mode');
}, 120_000);

it('lets a chat beside the browser read a tab of another, once the user allows it', async () => {
  const { page, site, ask, call, carded, finish } = await startWithSite(pages);
  await openZarize(page);
  await ask('Look it up on site.test');
  await call('open', { url: site.url() });
  await call('open', { url: site.url('/b'), new_tab: true });
  finish('Found.');
  await answered(page, 'Found.');
  await button(page, 'New chat').click();
  await page.locator('.mode-switch').getByRole('button', { name: 'Browser' }).click();
  await page.getByRole('tab', { name: /Tulips/ }).click();
  await button(page, 'Ask Zarize').click();
  // The m flag lets ^ match at each line, so a line "- t7：Roses" would give "t7".
  const [, other] = /^- (\S+)：Roses/m.exec(await ask('When do I prune?'))!;
  expect(await carded('read', { tab: other }, 'site.test', 'Allow')).toContain('Prune in March');
}, 120_000);

it('gives the reading assistant one page, in sight of its cards', async () => {
  const { page, site, ask, call, carded, ref } = await startWithSite(pages, { files: book({}) });
  await openBook(page);
  await button(page, 'Assistant').click();
  await composer(page).waitFor();
  await ask('Look it up on site.test');
  expect(await call('read')).toContain('browser_open');
  await call('open', { url: site.url() });
  await call('open', { url: site.url('/b') });
  await call('open', { url: site.url(), new_tab: true });
  // Without the m flag this pattern fits just one line, so even `new_tab` left a single page.
  expect(await call('tabs')).toMatch(/^[^\n]*Roses[^\n]*$/);
  const darkest = async () => {
    const picture = sharp(await page.locator('.assistant-page canvas').screenshot());
    // sharp takes its statistics from the input picture, so the cut corner must first become a
    // buffer of its own.
    const corner = await picture.extract({ left: 4, top: 4, width: 150, height: 60 }).toBuffer();
    return (await sharp(corner).stats()).channels[0]!.min;
  };
  // Handed over uncalled, so that it polls while the card is open. A blank white corner would give
  // 255; dark text brings the minimum below 100.
  const seen = () => expect.poll(darkest, { timeout: 30_000 }).toBeLessThan(100);
  const typed = await carded('type', { ref: ref('Bed'), text: 'south', tab: 'any' }, 'Let the AI', 'Allow', seen);
  expect(typed).toContain('value: south');
}, 120_000);
