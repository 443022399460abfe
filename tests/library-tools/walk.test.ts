/*
 * Walks through the library tools with a scripted model and the real window. The first test goes
 * by way of the chat, with approvals, the chip of the call and the undo keys. The second builds a
 * PDF, makes cards from its quotes and follows one back to its sentence. The last cuts a call off
 * by reloading the page and checks that the model hears of it and the next call works.
 */
import { PDFDocument, StandardFonts } from '@cantoo/pdf-lib';
import { expect, it } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { startApplication } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { answered, openZarize, say } from '../zarize/steps.ts';
import { lastResult, libraryFiles, SID, toolCaller } from './agent.ts';

const renewed = renewedApplication(({ env }) => ({ env, language: 'en' }));

it('makes a collection with three cards, which show at once and go with one undo', async () => {
  const app = await renewed();
  const { page, model } = app;
  const cards = ['Mercury', 'Venus', 'Earth'].map((title) => ({ title }));
  // Scripted before the message is sent: two replies that call a tool, then the closing words. The
  // second call needs the collection from the first, so they cannot change places.
  model.reply(
    { tools: [{ name: 'app_create_set', args: { name: 'Planets' } }] },
    { tools: [{ name: 'app_add_cards', args: { set: 'Planets', cards } }] },
    'Here they are.',
  );
  await openZarize(page);
  await say(page, 'Make a collection with three cards');
  // Each changing call waits for its own approval. Waiting for the title first ties the click to
  // the right request.
  for (const title of ['Create the collection "Planets"', 'Add 3 cards (in Planets)']) {
    await page.getByText(title).first().waitFor();
    await page
      .getByRole('button', { name: /^Allow( once)?$/ })
      .first()
      .click();
  }
  await answered(page, 'Here they are.');

  const chip = page.locator('.chip[data-tool=app_add_cards]');
  expect(await chip.innerText()).toMatch(/Add cards\s+3 cards · Planets/);
  await chip.getByRole('button', { name: 'Open' }).click();
  const titles = () => page.locator('[id^=map-node-] .card-title').allInnerTexts();
  await expect.poll(titles).toEqual(['Planets', 'Mercury', 'Venus', 'Earth']);
  // One press takes back all three cards, as they came with one call; the next removes the
  // collection itself, files included.
  await page.keyboard.press('ControlOrMeta+z');
  await expect.poll(titles).toEqual(['Planets']);
  await page.keyboard.press('ControlOrMeta+z');
  await expect.poll(() => libraryFiles(app)).toEqual({});
});

const SENTENCE = 'The tide follows the moon by fifty minutes a day.';

async function book(): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  const font = await document.embedFont(StandardFonts.TimesRoman);
  for (let number = 1; number <= 8; number++) {
    const page = document.addPage([595, 842]);
    for (let line = 0; line < 30; line++) {
      const text = number === 6 && line === 20 ? SENTENCE : `Line ${line} of page ${number} tells of wind and weather.`;
      page.drawText(text, { x: 60, y: 780 - 24 * line, size: 13, font });
    }
  }
  return document.save();
}

it('makes cards from the quotes of a PDF, which jump to their sentence', async () => {
  const app = await renewed({ files: { 'home/sea.pdf': await book() } });
  const { page, model } = app;
  const call = toolCaller(app, model);
  const [set, source] = ['Sea', 'sea.pdf'];
  await call('app_create_set', { name: set });
  await call('app_import_source', { set, path: source });
  expect(await call('app_read_source', { set, source, find: 'tide follows' })).toMatch(/\(8 page\(s\)\)\n- page 6: /);
  expect(await call('app_read_source', { set, source, page: 6, image: true })).toContain(`\n${SENTENCE}\n`);
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('data:image/jpeg;base64,');

  // One card for each outcome. The first has the wrong page, another capital and no full stop, yet
  // is found. The second is not in the text, so only its page is kept. The third names a source
  // that the collection lacks, so nothing is recorded.
  const cards = [
    // Models miscount pages and tidy sentences.
    { title: 'Tide', quote: 'the tide follows the Moon by fifty minutes a day', page: 5 },
    { title: 'Invented', quote: 'Whales sing in keys that nobody knows.', page: 2 },
    { title: 'Elsewhere', quote: SENTENCE, source: 'land.pdf' },
  ];
  expect(await call('app_add_cards', { set, source, cards })).toMatch(
    /1 quote\(s\) found, 1 recorded by page only, 1 not recorded\nInvented: quote not found\nElsewhere: No source "land.pdf".*sea.pdf/,
  );
  expect(
    await call('app_update_card', { set, card: 'Invented', quote: 'Line 3 of page 2 tells', page: 2, crop: true }),
  ).toMatch('Located in source: sea.pdf p.2, 1 lines, cropped to an image');

  await call('app_open', { set, source });
  await page.locator('[id^=map-node-]', { hasText: 'Tide' }).locator('.go').click();
  const sentence = page.locator('span', { hasText: SENTENCE });
  // True when the whole line is inside the window and a mark agrees with its left, right and top
  // edges to within 6 pixels. A mark on another line, or on part of this one, does not count.
  const isMarkedInView = () =>
    sentence.evaluate((span) => {
      const line = span.getBoundingClientRect();
      const marks = [...document.querySelectorAll('.pdf-mark')].map((mark) => mark.getBoundingClientRect());
      const covers = ({ left, right, top }: DOMRect) =>
        Math.abs(left - line.left) < 6 && Math.abs(right - line.right) < 6 && Math.abs(top - line.top) < 6;
      return line.top > 0 && line.bottom < innerHeight && marks.some(covers);
    });
  await expect.poll(isMarkedInView, { timeout: 10_000 }).toBe(true);
});

it('fails a call whose page is reloaded, and serves the next one', async () => {
  await using model = await startFakeModel();
  const app = await startApplication({ language: 'en', env: model.env, expectedErrors: /dynamically imported/ });
  const { page } = app;
  // The tools' code is loaded with their first call, and never arrives.
  const asked = Promise.withResolvers<void>();
  // The handler neither continues nor answers the request, so the code stays on its way and the
  // call is still open when the page reloads.
  await page.route(/\/run-[\w-]+\.js$/, () => asked.resolve());
  model.reply({ tools: [{ name: 'app_state' }] }, 'Done');
  await page.evaluate(
    async ({ sid, root }) => {
      await window.kq.agent.configure(sid, { root });
      // Not awaited: the run is meant to be still going when this evaluation returns.
      void window.kq.agent.prompt(sid, 'Go');
    },
    { sid: SID, root: app.sandbox.home },
  );
  await asked.promise;
  await page.reload();
  // The failed call reaches the model as a tool result in a further request, so that must have
  // arrived before the result is read.
  await model.request(1);
  expect(lastResult(model)).toMatch('The window was reloaded or closed during this call');
  // Otherwise the reloaded page would wait for the same code forever, and the last call with it.
  await page.unrouteAll();
  await expect.poll(() => page.evaluate((sid) => window.kq.agent.running(sid), SID)).toBe(false);
  expect(await toolCaller(app, model)('app_state')).toMatch('no collections yet');
});
