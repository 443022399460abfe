/*
 * Drives the assistant beside a collection of cards: a scripted model proposes changes through
 * tool calls, the user picks among them, and the tests compare the card files on disk with what
 * the page shows. Proposals write nothing until they are applied, by hand or automatically, and an
 * undo takes back a whole application at once. Where a test needs something to happen during a
 * turn, a gate holds back a scripted reply until it is opened. Request indexes run from zero
 * through a test, with one request for each scripted reply.
 */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, it, onTestFinished, vi } from 'vitest';
import { gate } from '../harness/fake-model.ts';
import type { Files } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { print } from '../walk/printed.ts';
import { answered, composer, say } from '../zarize/steps.ts';
import { book, cardFile, openBook, savedCards } from './book.ts';

const patient = { timeout: 20_000 };

const renewed = renewedApplication(({ env }) => ({ env, language: 'en' }));

/**
 * The collection has to be open before the assistant is, since openBook reloads the page. The
 * returned cards function reads the disk anew at each call, so it shows the state of that moment
 * and not of the start.
 */
async function start(files: Files, source?: string) {
  const application = await renewed({ files });
  const { page, model } = application;
  await openBook(page, source);
  await page.getByRole('button', { name: 'Assistant' }).click();
  await composer(page).waitFor();
  return { model, application, page, cards: () => savedCards(application.sandbox.library) };
}

const call = (name: string, args: object) => ({ name, args });
/**
 * The text may be any part of a row, and an empty text matches every row, which the last test uses
 * to prove that none is left.
 */
const row = (page: Page, text: string) => page.locator('.change', { hasText: text });
const apply = (page: Page) => page.getByRole('button', { name: /^Apply \d+ selected/ }).click();
const toast = (page: Page, text: string) => page.locator('.toast-place').getByText(text).waitFor();
const undo = (page: Page) => page.getByRole('button', { name: /^Undo/ }).click();

/** The words of the PDF that lie under a highlight which is in sight. */
const highlighted = (page: Page) =>
  page.evaluate(() => {
    const marks = [...document.querySelectorAll('.pdf-mark')].map((mark) => mark.getBoundingClientRect());
    // Marks that are cut off by the upper or lower edge of the window don't count, so a jump that
    // scrolls too little yields no words.
    const inSight = marks.filter(({ top, bottom }) => top > 0 && bottom < innerHeight);
    let words = '';
    for (const run of document.querySelectorAll('.pdf-text span')) {
      for (const [at, letter] of [...run.textContent].entries()) {
        // Each letter gets a range of its own, because a span of PDF text may reach beyond the
        // highlight at either end.
        const range = document.createRange();
        range.setStart(run.firstChild!, at);
        range.setEnd(run.firstChild!, at + 1);
        const { x, y, width, height } = range.getBoundingClientRect();
        // A letter counts when its middle lies strictly inside a mark, so one that is merely
        // grazed at the edge is left out.
        const [across, down] = [x + width / 2, y + height / 2];
        if (inSight.some((mark) => across > mark.left && across < mark.right && down > mark.top && down < mark.bottom))
          words += letter;
      }
    }
    return words;
  });

it('makes cards from pages of a PDF, each of which jumps to its sentence, and one undo removes them', async () => {
  const sentences = ['Tides follow the moon', 'Salt lowers the freezing point', 'Currents carry heat north'];
  // The sentences fall on pages 3, 4 and 5 of 6, which is why the cards below use page 3 + at and
  // the search for the freezing point must name page 4.
  const pages = [
    'Title',
    'Contents',
    ...sentences.map((sentence) => `It is known. ${sentence}. So they say.`),
    'Index',
  ];
  const [pdf] = await print([pages]);
  const { model, page, cards } = await start(book({}, { 'sources/sea.pdf': pdf! }), 'sources/sea.pdf');
  const titles = ['Tides', 'Salt', 'Currents'];
  model.reply(
    { tools: [call('read_page', { page: 3, to: 5 }), call('search_source', { query: 'freezing POINT' })] },
    { tools: titles.map((title, at) => call('create_card', { title, quote: sentences[at], page: 3 + at })) },
    'Three cards.',
  );
  await say(page, 'make cards from pages 3 to 5');
  await answered(page, 'Three cards.');
  expect((await model.request(0)).last).toMatch(/Open source: sea\.pdf, page 1 of 6/);
  // The last two messages are the results of the two tool calls, in the order of the calls: first
  // the pages read, then the search.
  const [read, found] = (await model.request(1)).body.messages.slice(-2).map(({ content }) => JSON.stringify(content));
  expect([...sentences, 'Contents', 'Index'].map((text) => read!.includes(text))).toEqual([
    true,
    true,
    true,
    false,
    false,
  ]);
  expect(found).toContain('page 4');
  // The one file is the collection's top card; the three proposals have not touched the disk.
  expect(cards()).toHaveLength(1);

  // The source gets its new name while proposals made under the old one are pending, so the jumps
  // below also show that their links follow the renaming.
  model.reply({ tools: [call('app_rename_source', { source: 'sea.pdf', name: 'ocean' })] }, 'Renamed.');
  await say(page, 'call it ocean');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await answered(page, 'Renamed.');

  // This click also takes Salt out of the selection, which leaves two of three to apply, and the
  // reload below must not bring it back.
  await row(page, 'Salt').getByText('Salt').click();
  await row(page, 'Salt').getByTitle('See this place in the source').click();
  await page
    .locator('.pdf-text')
    .getByText(/Salt lowers/)
    .waitFor();
  await page.reload();
  await page.getByRole('button', { name: 'Assistant' }).click();
  await page.getByRole('button', { name: 'Apply 2 selected' }).click();
  await toast(page, 'Applied 2');
  expect(cards()).toHaveLength(3);
  // The later page comes first, so the second jump has to move the view back from page 5 to page
  // 3.
  for (const at of [2, 0]) {
    await page.locator('.map-node', { hasText: titles[at]! }).locator('.go').dispatchEvent('click');
    await vi.waitFor(
      async () => expect((await highlighted(page)).replace(/^\W+|\W+$/g, '')).toBe(sentences[at]),
      patient,
    );
  }

  model.reply('Fine.');
  await say(page, 'thanks');
  // The first turn used requests 0 to 2 and the renaming 3 and 4, so these thanks are request 5,
  // which also tells the model what became of its proposals.
  expect((await model.request(5)).last).toContain('2 of your proposals were applied. Proposals not taken (1): Salt.');
  await undo(page);
  await vi.waitFor(() => expect(cards()).toHaveLength(1), patient);
});

it('sends attached cards with their pictures, a passage, a skill and a mention', async () => {
  const picture = (background: string) =>
    sharp({ create: { width: 40, height: 30, channels: 3, background } })
      .png()
      .toBuffer();
  const [red, blue] = await Promise.all([picture('red'), picture('blue')]);
  // All three cards name a picture, but the files below hold none for lost, whose text must still
  // be sent with a remark in place of the image.
  const pictured = (id: string) =>
    cardFile(id, id, `![](../assets/${id}.png)\n\nabout ${id}`, `image: assets/${id}.png\n`);
  const files = book(
    {
      red: pictured('red'),
      blue: pictured('blue'),
      lost: pictured('lost'),
      Other: cardFile('Other', 'Other', 'mentioned words'),
    },
    { 'assets/red.png': red, 'assets/blue.png': blue, 'sources/a.md': '# A\n\nA chosen passage.' },
  );
  const { model, page } = await start(files, 'sources/a.md');
  model.reply('Seen.');
  // Shift adds to the selection, and the order of these clicks is the order in which cards and
  // pictures are expected in the message.
  for (const id of ['red', 'lost', 'blue'])
    await page.locator(`#map-node-n${id}`).dispatchEvent('click', { shiftKey: true });
  await page.locator('.card-bar').getByRole('button', { name: 'Ask AI' }).click();
  await page.getByText('A chosen passage.').click({ clickCount: 3 });
  await page.locator('.excerpt-popup').getByRole('button', { name: 'Ask AI' }).click();
  await say(page, '/quiz');
  // This takes the quiz skill out again, so that only the one chosen next shapes the message.
  await composer(page).press('Backspace');
  await say(page, '/expl');
  await say(page, 'compare @Oth');
  await composer(page).press('Enter');
  await answered(page, 'Seen.');

  const { last, body } = await model.request(0);
  // Each match runs from behind the base64 marker to the closing quote of the JSON string, which
  // gives the bare data of every picture in order.
  const sent = JSON.stringify(body.messages.at(-1)).match(/(?<=base64,)[^"]+/g);
  expect(sent).toEqual([red, blue].map((bytes) => bytes.toString('base64')));
  // With the s flag a dot also matches line breaks, so one pattern checks both the presence and
  // the order of the parts.
  expect(last).toMatch(/I selected these 3 cards:.*about red.*image failed to load.*about blue/s);
  expect(last).toMatch(
    /> A chosen passage\..*mentioned words.*Explain what I attached.*\n\nIn particular: compare @Other$/s,
  );
  expect(await page.locator('.assistant-chip:not(.offered)').count()).toBe(0);
});

it('gives a withdrawn message back with its chips, and stays in its own collection when the user leaves', async () => {
  const other = { 'data/Library/Other/.set.json': '{"name":"Other"}', 'data/Library/Other/sources/b.md': '# B' };
  const { model, page } = await start({ ...book({ a: cardFile('a', 'Alpha') }, { 'sources/a.md': '# A' }), ...other });
  const thinking = gate();
  model.reply({ after: thinking, tools: [call('app_list_sources', {})] }, 'Done.');
  await say(page, 'look');
  // Waiting for the request makes sure that the turn is running, so that the next message waits
  // behind it and can be taken back.
  await model.request(0);
  await page.locator('#map-node-na .card-title').click();
  await page.locator('.assistant-chip.offered').click();
  await say(page, '/expl');
  await say(page, 'briefly');
  await page.getByRole('button', { name: 'Take back and edit' }).click();
  await expect.poll(() => page.locator('.assistant-chip:not(.offered)').allInnerTexts()).toEqual(['Explain', 'Alpha']);

  const place = { screen: 'set', set: 'Other', source: null, map: null, view: 'map' };
  // The page opens where this entry says, so storing it and reloading takes the user to the other
  // collection in the middle of the turn.
  await page.evaluate((text) => localStorage.setItem('kq:last-screen', text), JSON.stringify(place));
  await page.reload();
  await page.getByRole('button', { name: 'Assistant' }).waitFor();
  // The gate opens only once the other collection is on screen; the tool then runs there and must
  // still list the sources of the first one.
  thinking.open();
  // The lookahead refuses b.md anywhere in the whole text, and the rest demands a.md.
  expect((await model.request(1)).last).toMatch(/^(?!.*b\.md).*a\.md/s);
});

it('loses no words of cards that were changed or deleted while the model worked', async () => {
  const files = book({
    a: cardFile('a', 'Alpha', 'old'),
    b: cardFile('b', 'Beta', 'old'),
    c: cardFile('c', 'Gamma', 'old'),
  });
  const { model, application, page, cards } = await start(files);
  const thinking = gate();
  // Each call meets a different conflict: a new note for a card that has since been edited, words
  // to append to a card that is gone, and the deletion of a card that has since been edited.
  const changes = [
    call('update_card', { card: 'card:a', note: 'by the model' }),
    call('update_card', { card: 'Beta', append_note: 'late thought' }),
    call('delete_node', { node: 'card:c' }),
  ];
  model.reply(
    { tools: [call('read_cards', { cards: ['card:a', 'Gamma'] })] },
    { after: thinking, tools: changes },
    'Done.',
  );
  await say(page, 'tidy');
  // Request 1 carries the result of read_cards, so the model has seen the old texts before the
  // second window changes them.
  await model.request(1);
  const second = await application.newWindow();
  for (const [id, text] of Object.entries({
    a: cardFile('a', 'Alpha', 'old, and mine'),
    c: cardFile('c', 'Gamma', 'precious'),
  })) {
    await second.evaluate(([path, card]) => window.kq.fs.writeText(path!, card!), [`Book/cards/${id}.md`, text]);
  }
  // The first window must have taken in both edits before the gate opens, or the proposals could
  // be compared with stale cards.
  await page.locator('.map-node').getByText('precious').waitFor();
  await page.locator('.map-node').getByText('and mine').waitFor();
  thinking.open();
  await answered(page, 'Done.');
  // Beta is deleted only after its proposal is listed, so applying has to notice the loss by
  // itself.
  await page.locator('#map-node-nb .card-title').click();
  await page.keyboard.press('Delete');

  await apply(page);
  // Alpha goes through with both texts kept; Beta, now deleted, and Gamma, edited since, are held
  // back for the user to decide.
  await toast(page, 'Applied 1; held back 2');
  const card = (title: string) => cards().find((text) => text.includes(`title: ${title}`));
  // Two lookaheads from the start accept the two texts in either order.
  expect(card('Alpha')).toMatch(/^(?=.*by the model)(?=.*and mine)/s);
  expect([card('Beta'), card('Gamma')]).toEqual([undefined, expect.stringContaining('precious')]);
  // Ticking the held back row is the user's consent: Beta comes back with the appended words,
  // while Gamma, not ticked, stays.
  await row(page, 'This card has been deleted').getByRole('checkbox').click();
  await apply(page);
  await page.locator('.map-node').getByText('late thought').waitFor();
  expect(card('Gamma')).toContain('precious');
});

it('shows at once what the model writes into a card’s file, and what a rewind brings back', async () => {
  const { model, application, page } = await start(book({ a: cardFile('a', 'Alpha', 'old') }));
  // The general file tool gets an absolute path into the library, so the change bypasses the card
  // proposals, needs permission and must still show up on the map.
  const path = join(application.sandbox.library, 'Book/cards/a.md');
  model.reply({ tools: [call('edit_file', { path, old_text: 'old', new_text: 'fresh' })] }, 'Done.');
  await say(page, 'refresh it');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await page.locator('.map-node').getByText('fresh').waitFor();
  await answered(page, 'Done.');
  await page.locator('[data-message]', { hasText: 'refresh it' }).last().hover();
  await page.getByRole('button', { name: 'Rewind to before this message' }).click();
  await page.getByRole('button', { name: 'Rewind', exact: true }).click();
  await page.locator('.map-node').getByText('old').waitFor();
});

it.runIf(process.platform === 'linux')(
  'says when the disk refuses, and keeps the proposals for another try',
  async () => {
    const { model, application, page, cards } = await start(book({}));
    onTestFinished(application.kill);
    // The note is 2000 characters long, over the limit of 1000 bytes set below, while the card
    // Short alone would fit. The failure thus strikes in the middle of one application.
    const children = [{ title: 'Long', note: 'word '.repeat(400) }];
    model.reply({ tools: [call('create_card', { title: 'Short', children })] }, 'Done.');
    await say(page, 'cards');
    await answered(page, 'Done.');
    const limitFiles = (size: string) =>
      execFileSync('prlimit', [`--pid=${application.process.pid}`, `--fsize=${size}:`]);
    limitFiles('1000');
    await apply(page);
    await toast(page, 'could not be saved, and are still listed');
    limitFiles('unlimited');
    await apply(page);
    await toast(page, 'Applied 2');
    // The top card, Short and Long make three, as files and as nodes, so the failed try has left
    // no second copy of Short.
    expect([cards().length, await page.locator('.map-node').count()]).toEqual([3, 3]);
    await undo(page);
    await vi.waitFor(() => expect(cards()).toHaveLength(1), patient);
  },
);

it('lets a second window review while the turn runs, and applies by itself when told to', async () => {
  const { model, application, page, cards } = await start(book({}));
  const thinking = gate();
  const create = (title: string) => call('create_card', { title });
  // The corrections refer by title to cards that are only proposed so far, so they must change the
  // pending proposals: Draft becomes Kept and Withdrawn drops out.
  const corrections = [
    call('update_card', { card: 'Draft', title: 'Kept' }),
    call('delete_node', { node: 'Withdrawn' }),
    create('Later'),
  ];
  model.reply(
    { tools: ['Draft', 'Unwanted', 'Withdrawn'].map(create) },
    { after: thinking, tools: corrections },
    'Done.',
  );
  await page.evaluate(() => localStorage.setItem('kq:ai-auto-apply', 'true'));
  await page.reload();
  await page.getByRole('button', { name: 'Assistant' }).click();
  await say(page, 'cards');
  await model.request(1);

  const second = await application.newWindow();
  await openBook(second);
  await second.getByRole('button', { name: 'Assistant' }).click();
  await row(second, 'Unwanted').click();
  // The choice made in the second window must reach this one before the gate opens, because the
  // end of the turn applies whatever is selected then.
  await page.getByRole('button', { name: 'Apply 2 selected' }).waitFor();
  thinking.open();
  await second.getByText('Applied 2 changes automatically').waitFor();
  expect(
    cards()
      .map((text) => /title: (.*)/.exec(text)![1])
      .sort(),
  ).toEqual(['Book', 'Kept', 'Later']);
  expect(await row(second, '').count()).toBe(0);
});
