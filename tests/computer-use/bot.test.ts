/*
 * Takes a bot through one task on a separate work screen, from the approval to the return of the
 * window. The test acts as the user over rpc, the fake model picks its next move from the last
 * message, and the window's bounds are read from the desktop itself. They are compared with home
 * while the card waits and again after the answer.
 */
import { expect, it, onTestFinished } from 'vitest';
import { linesOf, rpc, until } from '../bots/steps.ts';
import { startFakeModel } from '../harness/fake-model.ts';
import { startApplication } from '../harness/index.ts';
import { startPrograms } from '../harness/programs/index.ts';

it('a bot works on the screen of its own, and its windows come home when it is done', {
  timeout: 180_000,
}, async (test) => {
  const programs = await startPrograms(test, { monitors: true });
  await programs.open('l3afpad');
  const place = async () => (await programs.ask('list-windows', '--app', 'l3afpad')).data[0].bounds;
  const home = await place();
  const results: string[] = [];
  // A request without tools gets a decision as JSON. Otherwise the user's message leads to
  // move_in, its result to a status call, and the status to the final answer.
  const model = await startFakeModel(({ last, tools }) => {
    if (tools.length === 0) return '{"decision":"ask"}';
    if (last.includes('工作屏')) results.push(last);
    if (last.includes('移进了工作屏')) return { tools: [{ name: 'desktop_screen', args: { action: 'status' } }] };
    if (last.includes('工作屏开着')) return '写好了';
    return { tools: [{ name: 'desktop_screen', args: { action: 'move_in', app: 'l3afpad' } }] };
  });
  onTestFinished(model.close);
  const { page } = await startApplication({ env: { ...model.env, ...programs.env } });
  type Created = { bot: { id: string }; config: { primaryChat: string } };
  const { bot, config } = await rpc<Created>(page, 'bots.create', { name: '小满' });
  const chatId = config.primaryChat;
  await rpc(page, 'bots.config.set', { id: bot.id, patch: { tools: { desktop: true } } });
  await rpc(page, 'chat.send', { chatId, text: '写一封信' });
  const card = await until(async () => (await linesOf(page, chatId)).find(({ t }) => t === 'card')?.card, 'The card');
  // Nothing may move before the card is answered.
  expect(await place()).toEqual(home);
  await rpc(page, 'cards.answer', { cardId: card.id, choice: 'once' });
  await until(async () => (await linesOf(page, chatId)).find(({ text }) => text === '写好了'), 'The answer');
  const other = await rpc<Created>(page, 'bots.create', { name: '小寒' });
  const preview = (botId: string) => rpc(page, 'desktop.preview', { botId });
  expect(await preview(bot.id)).toMatchObject({ open: true, mine: true, w: 480, h: 270 });
  // Another bot learns that a screen is open, but gets no size for it.
  expect(await preview(other.bot.id)).toEqual({ open: true, mine: false });
  expect(results[0]).toMatch(/w-\d+ 「.*」 移进了工作屏/);
  // The window goes back some time after the answer, hence the poll.
  await expect.poll(place, { timeout: 10_000 }).toEqual(home);
});
