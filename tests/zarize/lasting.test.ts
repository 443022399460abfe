/*
 * Checks that a conversation survives what can happen to the application: reloads, restarts,
 * kills, closed windows, failed saves, damaged files and a second device. Each test begins with
 * `start`, which leaves one finished turn on screen and in the chat file. Gates and stalled
 * replies then hold the model at a chosen point while the window, the process or the file is
 * interfered with. The outcome is read from the file through `saved` and `savedTexts`, and from
 * what the model was told through `toldTo`.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { gate, type ModelRequest, textOf } from '../harness/fake-model.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { answered, composer, openZarize, say } from './steps.ts';

const CHATS = 'data/Library/.vibe/.ai/chats';
const PATIENT = { timeout: 20_000 };

const thread = (page: Page) => page.locator('.chat-thread');
/**
 * Drops the first message, which is not part of the conversation, and gives the texts of the
 * others in order.
 */
const toldTo = ({ body }: ModelRequest) => body.messages.slice(1).map(textOf);

/**
 * Waits for the answer that `start` has had the model give, so it suits further windows and
 * restarts, not the first opening.
 */
async function openGarden(page: Page): Promise<void> {
  await openZarize(page);
  await page.locator('.vibe-row-open', { hasText: 'Garden' }).click();
  await thread(page).getByText('Roses are planted.').waitFor();
}

const renewed = renewedApplication(({ env }) => ({ env, language: 'en' }));

/** The application with a conversation of one finished turn on screen. */
async function start() {
  const time = '2026-01-01T00:00:00.000Z';
  // With `manual`, tool calls wait for a card to be answered, which several tests rely on. The
  // messages are empty because the first turn is run by the application itself.
  const chat = { id: 'garden', title: 'Garden', perm: 'manual', created: time, updated: time, messages: [] };
  const app = await renewed((sandbox) => ({
    files: {
      'home/project/plan.txt': 'roses\n',
      [`${CHATS}/garden.json`]: JSON.stringify({ ...chat, project: sandbox.path('home/project') }),
    },
  }));
  const { page, model, sandbox } = app;
  await openZarize(page);
  await page.locator('.vibe-row-open', { hasText: 'Garden' }).click();
  // The message must go to `Garden` and not to the chat shown before, so the row has to be
  // selected first.
  await page.locator('.vibe-row.on', { hasText: 'Garden' }).waitFor();
  model.reply('Roses are planted.');
  await say(page, 'Plant roses');
  await answered(page, 'Roses are planted.');

  const path = sandbox.path(CHATS, 'garden.json');
  // Reads the file anew at each call, so that the checks see what is on disk and not what the page
  // holds.
  const saved = () => JSON.parse(readFileSync(path, 'utf8'));
  const savedTexts = () => saved().messages.map(({ text }: { text: string }) => text);
  // Tests may reload, kill or change the file at once, so the first turn must be saved before they
  // begin.
  await expect.poll(savedTexts, PATIENT).toEqual(['Plant roses', 'Roses are planted.']);
  return { app, page, model, project: sandbox.path('home/project'), path, saved, savedTexts };
}

it('goes on after a reload while a card waits, and after one in the middle of an answer', async () => {
  const { page, model, project, saved, savedTexts } = await start();
  const rest = gate();
  // The first reply ends in a tool call that needs a card; the second follows once the tool has
  // run and pauses after `Tulips are`.
  model.reply(
    { text: 'I will add them.', tools: [{ name: 'write_file', args: { path: 'tulips.txt', content: 'tulips\n' } }] },
    { text: ['Tulips are', rest, ' in the plan.'] },
  );
  await say(page, 'Add tulips');
  await page.locator('.ask-card').waitFor();
  await page.reload();
  await thread(page).getByText('I will add them.').waitFor();
  await thread(page).locator('.ask-card').waitFor();
  // From here to the answer the card is reached with the keyboard alone: arrow and Enter lead to
  // it from the composer.
  await composer(page).press('ArrowUp');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('.ask-card:focus').count()).toBe(1);
  const allow = thread(page).getByRole('button', { name: 'Allow', exact: true }).and(page.locator(':focus'));
  // Stops as soon as `Allow` has the focus and gives up after three steps, so that Enter is not
  // pressed on a button further on.
  for (let tabs = 0; tabs < 3 && (await allow.count()) === 0; tabs++) await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  // Once the card is answered, the focus has to be back in the text field.
  await page.locator('.vibe-text:focus').waitFor();
  await thread(page).getByText('Tulips are').waitFor();
  expect(readFileSync(join(project, 'tulips.txt'), 'utf8')).toBe('tulips\n');

  await page.reload();
  // The button to stop shows that the page has joined the running turn again, rather than just
  // showing the saved text.
  await page.locator('.composer-go.stop').waitFor();
  await thread(page).getByText('Tulips are', { exact: true }).waitFor();
  rest.open();
  await answered(page, 'Tulips are in the plan.');
  await expect
    .poll(savedTexts, PATIENT)
    .toEqual(['Plant roses', 'Roses are planted.', 'Add tulips', 'I will add them.Tulips are in the plan.']);
  expect(saved().messages[3].tools).toMatchObject([{ name: 'write_file', status: 'ok', at: 16 }]);
  expect(await page.locator('.ask-card').count()).toBe(0);
});

it('keeps a half answer and all before it through a kill, and the model knows them after each restart', async () => {
  const { app, model, savedTexts } = await start();
  const sofar = ['Plant roses', 'Roses are planted.', 'And tulips?', 'Thinking of'];
  // The reply begins and never ends, so what is saved can only come from the running turn.
  model.reply({ text: 'Thinking of', end: 'stall' });
  await say(app.page, 'And tulips?');
  // The half answer has to be on disk before the kill, which gives the application no chance to
  // save.
  await expect.poll(savedTexts, PATIENT).toEqual(sofar);
  await app.kill();

  const second = await app.restart();
  await openGarden(second.page);
  await thread(second.page).getByText('This turn was interrupted').waitFor();
  await thread(second.page).getByText('Thinking of').waitFor();
  model.reply('Tulips too.');
  await say(second.page, 'Of what?');
  await answered(second.page, 'Tulips too.');
  // The interrupted answer counts as part of the conversation: the model is told it as far as it
  // came.
  expect(toldTo(model.requests.at(-1)!)).toEqual([...sofar, 'Of what?']);

  const third = await second.restart();
  // The chat is on screen again without being opened from the list.
  await answered(third.page, 'Tulips too.');
  model.reply('Two kinds.');
  await say(third.page, 'How many?');
  await answered(third.page, 'Two kinds.');
  expect(toldTo(model.requests.at(-1)!)).toEqual([...sofar, 'Of what?', 'Tulips too.', 'How many?']);
});

it('shows a running answer whole in a second window, which changes an option and queues a message', async () => {
  const { app, page, model, saved, savedTexts } = await start();
  const words = Array.from({ length: 120 }, (_, index) => `w${index} `);
  const [joined, changed] = [gate(), gate()];
  // Ten words, a pause until the second window has joined, all but the last word, then a pause
  // until the option is changed and the message queued.
  model.reply(
    { text: [...words.slice(0, 10), joined, ...words.slice(10, -1), changed, words.at(-1)!], pace: 10 },
    'Yes.',
  );
  await say(page, 'List them');
  await thread(page).getByText('w9').waitFor();

  const other = await app.newWindow();
  await openGarden(other);
  // These words were written before this window opened the chat, so it must be given them rather
  // than just what follows.
  await thread(other).getByText('w0 w1 w2 w3 w4 w5 w6 w7 w8 w9').waitFor();
  joined.open();
  await other.getByRole('button', { name: /^Permissions?: / }).click();
  await other.getByRole('menuitemradio', { name: /^Accept edits/ }).click();
  await page.getByRole('button', { name: /: Accept edits$/ }).waitFor();
  await say(other, 'Is that all?');
  await page.locator('.queued').getByText('Is that all?').waitFor();
  // Opened after the first window shows the queued message. Earlier, the answer might end first
  // and nothing would have to wait.
  changed.open();

  const whole = words.join('');
  for (const window of [page, other]) {
    await answered(window, 'Yes.');
    // The last word ends with a space, which the page does not show but the file keeps; hence the
    // trimmed text here and the whole one below.
    await thread(window).getByText(whole.trim()).waitFor();
    await window.getByRole('button', { name: /: Accept edits$/ }).waitFor();
  }
  await expect.poll(() => savedTexts().slice(2), PATIENT).toEqual(['List them', whole, 'Is that all?', 'Yes.']);
  expect(saved().perm).toBe('edits');

  model.reply('Watered.');
  await say(other, 'Water them');
  await answered(page, 'Watered.');
  // Two texts from `start`, four from the answers above and two from this turn.
  await expect.poll(savedTexts, PATIENT).toHaveLength(8);
});

it('sends a draft once that two windows send at the same instant', async () => {
  const { app, page, model, savedTexts, path } = await start();
  const other = await app.newWindow();
  await openGarden(other);
  const expected = savedTexts();
  // Two windows meet at a slightly different moment each time, so several rounds make it likelier
  // that a double message shows.
  for (const round of [1, 2, 3, 4]) {
    model.reply(`Watered ${round}.`);
    await composer(page).fill(`Water bed ${round}`);
    // Both windows share the draft. It has to have arrived in the other one, or that window would
    // have nothing to send.
    await expect.poll(() => composer(other).inputValue(), PATIENT).toBe(`Water bed ${round}`);
    await Promise.all([page, other].map((window) => composer(window).press('Enter')));
    for (const window of [page, other]) await answered(window, `Watered ${round}.`);
    expected.push(`Water bed ${round}`, `Watered ${round}.`);
    await expect.poll(savedTexts, PATIENT).toEqual(expected);
  }
  expect(await Promise.all([page, other].map((window) => composer(window).inputValue()))).toEqual(['', '']);
  // A clash between the windows would also show as a second chat file.
  expect(readdirSync(dirname(path)).filter((name) => name.endsWith('.json'))).toEqual(['garden.json']);
});

it('keeps unsent text through a reload and a restart, also in a new chat, and not once it is sent', async () => {
  const { app, page, model } = await start();
  // Returns the polling assertion unfinished; callers await it together with `toBe`.
  const typed = (place: Page) => expect.poll(() => composer(place).inputValue(), PATIENT);
  await composer(page).fill('And 郁金香?');
  await page.reload();
  await typed(page).toBe('And 郁金香?');
  await page.getByRole('button', { name: 'New chat', exact: true }).first().click();
  await typed(page).toBe('');
  await composer(page).fill('Something else');
  await composer(page).press('Control+Shift+N');
  const other = (await app.windows(2)).find((window) => window !== page)!;
  await openGarden(other);
  await typed(other).toBe('And 郁金香?');
  // `void` keeps the page from handing back a promise, which could not be awaited in a window that
  // is closing.
  await other.evaluate(() => void window.kq.closeWindow());
  await app.windows(1);

  const again = (await app.restart()).page;
  await typed(again).toBe('And 郁金香?');
  model.reply('Tulips too.');
  await composer(again).press('Enter');
  await answered(again, 'Tulips too.');
  await again.reload();
  await answered(again, 'Tulips too.');
  // A draft that has been sent must not come back with the reload, while the one of the new chat,
  // checked next, is still there.
  await typed(again).toBe('');
  await again.getByRole('button', { name: 'New chat', exact: true }).first().click();
  await typed(again).toBe('Something else');
});

it('lists what another device said meanwhile as a chat of its own', async () => {
  const { page, model, path, saved, savedTexts } = await start();
  // Taken before the next question, so it holds just the first turn. Written back later with a
  // newer date, it stands for a device that never saw that question.
  const theirs = saved();
  const rest = gate();
  model.reply({ text: ['Tulips', rest, ' too.'] });
  await say(page, 'And tulips?');
  // Nothing of this window's is on its way to the file any more.
  await expect.poll(savedTexts, PATIENT).toContain('Tulips');
  theirs.updated = new Date().toISOString();
  theirs.messages.push({ role: 'user', text: 'Said elsewhere', tools: [] });
  writeFileSync(path, JSON.stringify(theirs));
  // The rest of the answer makes this window save again, and now it finds a file that it did not
  // write.
  rest.open();
  await answered(page, 'Tulips too.');
  await page.locator('.vibe-row-open', { hasText: 'Garden (other device)' }).click();
  await thread(page).getByText('Said elsewhere').waitFor();
});

it('never writes over a damaged chat file', async () => {
  const { app, model, path } = await start();
  await app.quit();
  // Without its last 40 characters the file is no longer valid JSON. The application has quit
  // first, so it cannot write the chat again meanwhile.
  const damaged = readFileSync(path, 'utf8').slice(0, -40);
  writeFileSync(path, damaged);

  const again = await app.restart();
  await again.page.getByText('It was left as it is').waitFor();
  await composer(again.page).waitFor();
  model.reply('Hello.');
  await say(again.page, 'Hello?');
  await answered(again.page, 'Hello.');
  await again.quit();
  // Checked after a further conversation and an orderly exit, the two occasions on which the file
  // might have been replaced.
  expect(readFileSync(path, 'utf8')).toBe(damaged);
});

it('goes on with a large conversation, and leaves one alone whose history is damaged', async () => {
  const { app, model, path, saved } = await start();
  await app.quit();
  const chat = saved();
  // About a million characters of thinking make the file large without adding a turn.
  chat.messages[1].thinkText = 'x'.repeat(2 ** 20);
  writeFileSync(path, JSON.stringify(chat));
  const second = await app.restart();
  await answered(second.page, 'Roses are planted.');
  model.reply('Red.');
  await say(second.page, 'Colour?');
  await answered(second.page, 'Red.');
  expect(toldTo(model.requests.at(-1)!)).toEqual(['Plant roses', 'Roses are planted.', 'Colour?']);
  await second.quit();

  // Makes the transcript unreadable but leaves the messages as they were, so the chat can still be
  // shown.
  const damaged = readFileSync(path, 'utf8').replace('"transcript":[', '"transcript":[?');
  writeFileSync(path, damaged);
  const third = await second.restart();
  await answered(third.page, 'Red.');
  await say(third.page, 'Height?');
  // The turn is refused with a notice in place of an answer, since the history the model would
  // need cannot be read.
  await answered(third.page, 'It was left as it is');
  await third.page.locator('.unsaved-notice').waitFor();
  expect(readFileSync(path, 'utf8')).toBe(damaged);
});

it('tells of a failed save, and saves everything once it can', async () => {
  const { app, page, model, savedTexts } = await start();
  const folder = app.sandbox.path(CHATS);
  const rest = gate();
  model.reply({ text: ['Tulips', rest, ' too.'] });
  await say(page, 'And tulips?');
  await expect.poll(savedTexts, PATIENT).toContain('And tulips?');
  // With a plain file in place of the folder, a chat can be neither written nor created there, so
  // the save at the end of the answer fails.
  renameSync(folder, `${folder}-away`);
  writeFileSync(folder, 'A file where the folder was');
  rest.open();
  await answered(page, 'Tulips too.');
  const notice = page.locator('.unsaved-notice');
  await notice.waitFor();

  rmSync(folder);
  // The new folder is empty, so the whole conversation has to be written again, not just the
  // latest part.
  mkdirSync(folder);
  await notice.waitFor({ state: 'detached' });
  // Read without polling: once the notice is gone, everything must be in the file.
  expect(savedTexts()).toEqual(['Plant roses', 'Roses are planted.', 'And tulips?', 'Tulips too.']);
});

it('saves a running answer as far as it came when the application is quit', async () => {
  const { app, page, model, savedTexts } = await start();
  const later = gate();
  // The answer is held until the question is saved, so that the quit comes right after its first
  // words.
  model.reply({ after: later, text: 'Tulips need', end: 'stall' });
  await say(page, 'And tulips?');
  await expect.poll(savedTexts, PATIENT).toContain('And tulips?');
  later.open();
  await thread(page).getByText('Tulips need').waitFor();
  await app.quit();
  // No polling here either, as quitting has to finish the save before the application ends.
  expect(savedTexts().at(-1)).toBe('Tulips need');
});

it('lets a second window finish a turn whose own window was closed while a card waited', async () => {
  const { app, page, model, project, savedTexts } = await start();
  // The first command is harmless and the second removes a file, so the turn needs two decisions,
  // both made in the window that did not start it.
  const tools = ['touch note.txt', 'rm plan.txt'].map((command) => ({ name: 'bash', args: { command } }));
  model.reply({ text: 'Removing.', tools }, 'Kept.');
  await say(page, 'Clear it');
  await page.locator('.ask-card').waitFor();
  const other = await app.newWindow();
  await openGarden(other);
  await thread(other).locator('.ask-card').waitFor();
  await page.evaluate(() => void window.kq.closeWindow());
  await app.windows(1);

  await thread(other)
    .getByRole('button', { name: /^Allow/ })
    .first()
    .click();
  await thread(other).locator('.ask-card').getByText('rm plan.txt').first().waitFor();
  await thread(other).locator('.ask-card').getByRole('textbox').fill('I need that file');
  await thread(other).getByRole('button', { name: 'Deny' }).click();
  await answered(other, 'Kept.');
  // The reason typed on the card has to reach the model along with the refusal.
  expect(model.requests.at(-1)!.last).toMatch(/^The user denied this operation\n.*I need that file/);
  expect(readFileSync(join(project, 'plan.txt'), 'utf8')).toBe('roses\n');
  await thread(other).getByText('Reason: I need that file').waitFor();
  await expect.poll(() => savedTexts().slice(2), PATIENT).toEqual(['Clear it', 'Removing.Kept.']);
});

it('hands the waiting card of a closed window to one that has never shown its chat', async () => {
  const { app, page, model, savedTexts } = await start();
  const other = await app.newWindow();
  // Opens the chat view but not `Garden`, so this window learns of the card through the list
  // alone.
  await openZarize(other);
  model.reply({ text: 'Adding.', tools: [{ name: 'bash', args: { command: 'touch note.txt' } }] }, 'Added.');
  await say(page, 'Add a note');
  await page.locator('.ask-card').waitFor();
  await page.evaluate(() => void window.kq.closeWindow());
  await other.locator('.vibe-row', { hasText: 'Garden' }).getByText('Approve').waitFor();
  await other.locator('.vibe-row-open', { hasText: 'Garden' }).click();
  await thread(other).getByRole('button', { name: 'Allow', exact: true }).click();
  await answered(other, 'Added.');
  await expect.poll(() => savedTexts().slice(2), PATIENT).toEqual(['Add a note', 'Adding.Added.']);
});

it('tells the user and the model after a restart which commands have ended with the application', async () => {
  const { app, page, model } = await start();
  // The command runs for ten minutes in the background, so it is certainly still running at the
  // restart.
  model.reply({ tools: [{ name: 'bash', args: { command: 'sleep 600', run_in_background: true } }] }, 'It runs.');
  await say(page, 'Start the server');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await answered(page, 'It runs.');
  const restarted = await app.restart();
  await openGarden(restarted.page);
  const note = restarted.page.locator('.hub-pill', { hasText: 'sleep 600' });
  await note.waitFor();
  model.reply('I will start it again.');
  await say(restarted.page, 'Go on');
  await answered(restarted.page, 'I will start it again.');
  // The note about the ended command comes before the user's own text in the same message.
  expect(toldTo(model.requests.at(-1)!).at(-1)).toMatch(/restarted.*sleep 600.*Go on/s);
  await note.waitFor({ state: 'detached' });
  model.reply('Sure.');
  await say(restarted.page, 'And now?');
  await answered(restarted.page, 'Sure.');
  // The model is told once: the next message consists of the user's words alone.
  expect(toldTo(model.requests.at(-1)!).at(-1)).toBe('And now?');
});
