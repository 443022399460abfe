/*
 * Follows messages between bots, and between two windows, from the moment they are sent to the
 * moment they are answered or stopped. The first test lets bots speak in a group, then has one
 * hand a task to another and stops it halfway. The second holds the model's reply back with a
 * gate, so that a message has to queue while the bot is busy. Replies depend on words in the last
 * message, so the texts typed in the tests and the branches of the callback must change together.
 */
import { expect, it, onTestFinished } from 'vitest';
import { gate, startFakeModel } from '../harness/fake-model.ts';
import { startApplication } from '../harness/index.ts';
import { linesOf, rpc, until } from './steps.ts';

it('bots talk in a group, and hand work over that the owner follows and stops', async () => {
  const model = await startFakeModel(({ last, tools, system }) => {
    if (tools.length === 0) return '{"decision":"ask"}';
    // Takes the speaker's name out of the system text. It is used only by the last branch, for
    // requests that none of the phrases match.
    const name = /You are "(\w+)"/.exec(system)?.[1];
    if (last.includes('Plan a trip')) return 'Two days. @Ben, the price?';
    if (last.includes('calls on you')) return '200 euros';
    if (last.includes('Ask Ben'))
      return { tools: [{ name: 'bot_send', args: { bot: 'Ben', text: 'Count the files' } }] };
    if (last.includes('Count the files')) return { tools: [{ name: 'bash', args: { command: 'ls | wc -l' } }] };
    return `${name} has asked`;
  });
  onTestFinished(model.close);
  const { page } = await startApplication({ language: 'en', env: model.env });
  for (const name of ['Ada', 'Ben'])
    await page.evaluate((bot) => window.kq.bots.rpc('bots.create', { name: bot }), name);
  await page.setViewportSize({ width: 1300, height: 850 });
  await page.getByRole('button', { name: 'Bot', exact: true }).first().click();

  // By keyboard alone.
  await page.getByRole('button', { name: 'New group chat' }).focus();
  // Starts from the focused button and uses no mouse. The region named “Ada, Ben” further down
  // shows that these keys picked both bots.
  for (const key of ['Enter', 'Space', 'Tab', 'Space', 'Enter']) await page.keyboard.press(key);
  const composer = page.getByRole('textbox', { name: 'Message' });
  await composer.fill('Plan a trip, @a');
  for (const key of ['Enter', 'Enter']) await composer.press(key);
  const group = page.getByRole('region', { name: 'Ada, Ben' });
  await group.getByText('200 euros').waitFor();
  expect(await group.locator('.bot-speaker').allTextContents()).toEqual(['Ada', 'Ben']);

  // The lookahead keeps out the group, whose name also begins with “Ada” but goes on with a comma.
  await page.getByRole('button', { name: /^Ada(?!,)/ }).click();
  await composer.fill('Ask Ben');
  await composer.press('Enter');
  // A plain string matches any part of a name, so without `exact` the region “Ada, Ben” would fit
  // as well.
  const ada = page.getByRole('region', { name: 'Ada', exact: true });
  const helpers = ada.locator('.bot-helpers');
  await helpers.getByRole('button', { name: 'Ben' }).click();
  const ben = page.getByRole('region', { name: 'Ben', exact: true });
  // Ben has to be waiting at his question before the stop, so that the task is cut off while it is
  // still open.
  await ben.getByRole('button', { name: 'Allow once' }).waitFor();
  await ben.getByRole('button', { name: 'Go to that chat' }).click();
  await helpers.getByRole('button', { name: 'Stop' }).click();
  await ada.getByText('The task stopped at “Ben”').waitFor();
  await helpers.waitFor({ state: 'detached' });
  await ada.getByRole('button', { name: 'Handed to “Ben”' }).click();
  // The question was there before the stop and must have gone with the task, or the owner could
  // still allow a command that nobody waits for.
  expect(await ben.getByRole('button', { name: 'Allow once' }).count()).toBe(0);
}, 120_000);

it('two windows share a queued message, which waits for the bot, not for its chat to be open', async () => {
  // Keeps the bot busy for as long as the test needs: the reply to “the first” comes only after
  // `rest.open()`.
  const rest = gate();
  const model = await startFakeModel(({ last, tools }) => {
    if (tools.length === 0) return '<title>Order</title>';
    return last.includes('first') ? { after: rest, text: 'First done' } : 'Second done';
  });
  onTestFinished(model.close);
  const application = await startApplication({ language: 'en', env: model.env });
  const { page } = application;
  await page.evaluate(() => window.kq.bots.rpc('bots.create', { name: 'Ada' }));
  const other = await application.newWindow();
  for (const window of [page, other]) {
    await window.getByRole('button', { name: 'Bot', exact: true }).first().click();
    await window.getByRole('button', { name: /^Ada/ }).first().click();
  }
  const composer = page.getByRole('textbox', { name: 'Message' });
  await composer.fill('the first');
  await composer.press('Enter');
  // The Stop button shows that the bot is at work. Sent any earlier, the second message might not
  // queue.
  await page.getByRole('button', { name: 'Stop' }).waitFor();
  await composer.fill('the second');
  await composer.press('Enter');
  await other.locator('.queued').waitFor();
  await other.getByRole('textbox', { name: 'Message' }).fill('half written');
  await other.reload();
  // `inputValue` and `allInnerTexts` below read at once, so the reloaded chat must be there first.
  // The draft has to survive the reload, and the queued message must not yet count as a sent one.
  await other.locator('.user-bubble').waitFor();
  expect(await other.getByRole('textbox', { name: 'Message' }).inputValue()).toBe('half written');
  expect(await other.locator('.user-bubble').allInnerTexts()).toEqual(['the first']);
  // Nobody looks at the chat when the bot is free.
  for (const window of [page, other])
    await window.getByRole('button', { name: 'Reading', exact: true }).first().click();
  // Opened only after both windows have left the chat. Otherwise an open chat could be what sends
  // the queued message on.
  rest.open();
  const { chats } = await rpc<{ chats: { id: string }[] }>(page, 'host.snapshot');
  // Asks for the stored lines instead of looking at the page, since neither window shows the chat
  // now.
  await until(async () => (await linesOf(page, chats[0]!.id)).find(({ text }) => text === 'Second done'));
  await page.getByRole('button', { name: 'Bot', exact: true }).first().click();
  await expect.poll(() => page.locator('.user-bubble').allInnerTexts()).toEqual(['the first', 'the second']);
}, 120_000);
