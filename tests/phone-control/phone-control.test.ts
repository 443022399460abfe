/*
 * Plays whole conversations in which an agent operates a test phone, and checks what the phone
 * sent, what the user was asked and how often the model was needed. `start` joins the app, a
 * scripted model and the phone, which must be on the line before a turn begins. The tests then
 * script the model's replies, give the task and answer the cards that come up. The phone's own
 * records (`sent`, `calls`, `routes`) tell what happened, whatever the model claims.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { linesOf, rpc, until } from '../bots/steps.ts';
import type { Reply, Scripted } from '../harness/fake-model.ts';
import { startTestPhone } from '../harness/index.ts';
import { renewForPhones } from '../remote/steps.ts';
import { answered, openZarize, say } from '../zarize/steps.ts';
import { offerPhone } from './steps.ts';

const REQUEST = '在信使里告诉项目组：我晚点到';

const call = (name: string, args: object): Reply => ({ tools: [{ name, args }] });

/** A call of `phone_act` on the screen that the last result has shown. */
const act =
  (...steps: object[]): Scripted =>
  ({ last }) =>
    call('phone_act', { snapshot_id: Number(/snapshot_id (\d+)/.exec(last)?.[1]), steps });

async function start() {
  const { app, port, model } = await renewForPhones();
  model.always('好的');
  const phone = await startTestPhone();
  const leave = await offerPhone(app, port, phone);
  await openZarize(app.page);
  return { app, page: app.page, model, phone, leave };
}

/**
 * Takes the newest card with this title and reads it before the click, as it may be gone
 * afterwards. The button's name has to match exactly, since `允许` is also part of `这个 App 都允许`.
 */
async function answer(page: Page, title: string, button: string): Promise<string> {
  const card = page.locator('.ask-card').filter({ hasText: title }).last();
  await card.waitFor();
  const text = await card.innerText();
  await card.getByRole('button', { name: button, exact: true }).click();
  return text;
}

const newChat = (page: Page) => page.getByRole('button', { name: '新聊天' }).first().click();

const SENDING = '可能是发送 / 提交 / 删除：在「信使」里操作';

it('finds a chat, reads it and sends one message; the next time it goes the same way unasked', {
  timeout: 240_000,
}, async () => {
  const { page, model, phone } = await start();
  model.reply(
    call('phone_launch', { app: '信使' }),
    act({ action: 'tap', target: '项目组' }),
    call('phone_collect', { direction: 'up', screens: 4 }),
    ({ last }) => {
      // The collected screens come back as one text, with older messages before newer ones.
      expect(last).toMatch(/项目组的第 2\d 条消息[\s\S]*项目组的第 40 条消息/);
      // `act` takes its id from the last result, so the screen is observed again before typing.
      return call('phone_observe', {});
    },
    act({ action: 'type', target: '说点什么', text: '我晚点到' }, { action: 'tap', target: '发送' }),
    '已经发送：我晚点到',
  );
  await say(page, REQUEST);
  await answer(page, '让 AI 读取、操作「信使」', '这个 App 都允许');
  const card = await answer(page, SENDING, '允许');
  expect(card).toContain('我晚点到');
  await answered(page, '已经发送');
  expect(await phone.sent('项目组')).toEqual(['我晚点到']);
  await expect.poll(() => phone.routes.size).toBe(1);

  // Another text, the same way. The model is asked only once all is done.
  const asked = model.requests.length;
  await newChat(page);
  // The reply ends in `true` only if the model is told that the phone has already begun by itself.
  model.reply(({ last }) => `已经发送。${last.includes('手机已经先动手了')}`);
  await say(page, REQUEST.replace('我晚点到', '今天不来了'));
  await answer(page, '让 AI 读取、操作「信使」', '这个 App 都允许');
  await page.getByText('照上次的路走').waitFor();
  expect(await answer(page, SENDING, '允许')).toContain('今天不来了');
  await answered(page, '已经发送。true');
  expect(await phone.sent('项目组')).toEqual(['我晚点到', '今天不来了']);
  expect(model.requests).toHaveLength(asked + 1);

  // The app has another face by now: the model takes over where the way ends.
  await (await phone.page('messenger')).evaluate(() => {
    // Forgets the messages sent so far, then renames the field again and again, as the app may put
    // its own wording back. A step that looks for `说点什么` then finds nothing.
    localStorage.clear();
    setInterval(() => document.querySelector('#message')?.setAttribute('placeholder', '写信'), 20);
  });
  await newChat(page);
  // Repeats how far the way went, such as `1/3`. The test asks for just the 1: the first step
  // worked and the way ended there.
  model.reply(({ last }) => `失败，停在：${/走了 (\d\/\d) 步/.exec(last)?.[1]}`);
  await say(page, REQUEST);
  await answer(page, '让 AI 读取、操作「信使」', '这个 App 都允许');
  await answered(page, '失败，停在：1/');
  expect(await phone.sent('项目组')).toEqual([]);

  await page.keyboard.press('Control+Comma');
  const settings = page.getByRole('dialog', { name: '设置' });
  await settings.getByRole('button', { name: '手机远程' }).click();
  await settings.getByText('对话里一直允许的 App').scrollIntoViewIfNeeded();
  await settings.getByRole('button', { name: '都重新问' }).click();
  await settings.getByText('对话里一直允许的 App').waitFor({ state: 'detached' });
  await settings.getByRole('button', { name: '查看' }).first().click();
  // The learned request has blanks in place of the chat and the text, so it fits other messages
  // too.
  await settings.getByText('在信使里告诉…:…').scrollIntoViewIfNeeded();
  await settings.getByRole('button', { name: '忘掉「在信使里告诉…:…」' }).click();
  await settings.getByText('还没有学会的路').waitFor();
  expect(phone.routes.size).toBe(0);
});

it('stops with the user, also before the model is asked, and never waits for a phone that is gone', async () => {
  const { page, model, phone, leave } = await start();
  const road = { id: 'r1', app: 'test.messenger', asks: [REQUEST], hits: 1, fails: 0, used: 1, at: 1 };
  // The expected text is not meant to show up, so the phone is still busy with this step when the
  // user stops it.
  phone.routes.set('r1', { ...road, steps: [{ action: 'tap', target: '项目组', expect: '不会出现' }] });
  await say(page, REQUEST);
  await answer(page, '让 AI 读取、操作「信使」', '这个 App 都允许');
  // The action has to be under way on the phone, or the stop would have nothing there to cancel.
  await expect.poll(() => phone.calls.at(-1)).toBe('act');
  await page.locator('.composer-go.stop').click();
  await page.locator('.composer-go.stop').waitFor({ state: 'detached' });
  expect(model.requests).toHaveLength(0);
  expect(phone.calls).toContain('cancel');

  leave();
  // Counts the phone tools offered in this turn. With the phone gone there are 0, and the answer
  // comes without them.
  model.reply(({ tools }) => `手机工具：${tools.filter((name) => name.startsWith('phone_')).length}`);
  await newChat(page);
  await say(page, REQUEST);
  await answered(page, '手机工具：0');
});

it('lends the phone to a bot whose owner allows it, and asks the owner before it sends', async () => {
  const { page, model, phone } = await start();
  const screens: string[] = [];
  const steps: Scripted[] = [
    call('phone_launch', { app: '信使' }),
    act({ action: 'tap', target: '妈妈' }),
    act({ action: 'type', target: '说点什么', text: '晚安' }, { action: 'tap', target: '发送' }),
    '发好了',
  ];
  model.always((request) => {
    // The order matters. A request without tools gets a decision as JSON, one without the phone
    // gets a plain answer, and neither may use up a step of the script.
    if (request.tools.length === 0) return '{"decision":"ask"}';
    if (!request.tools.includes('phone_act')) return '没有手机';
    screens.push(request.last);
    const next = steps.shift() ?? '完了';
    // `act` yields a function that needs the request, to find the id of the screen in it.
    return typeof next === 'function' ? next(request) : next;
  });
  type Created = { bot: { id: string }; config: { primaryChat: string } };
  const { bot, config } = await rpc<Created>(page, 'bots.create', { name: '小满' });
  const chatId = config.primaryChat;
  const says = (wanted: string) =>
    until(async () => (await linesOf(page, chatId)).find(({ text }) => text === wanted), wanted);
  await rpc(page, 'chat.send', { chatId, text: '给妈妈说晚安' });
  await says('没有手机');

  await rpc(page, 'bots.config.set', { id: bot.id, patch: { tools: { phone: true } } });
  await rpc(page, 'chat.send', { chatId, text: '给妈妈说晚安' });
  const answered: string[] = [];
  const isOver = async () => {
    const lines = await linesOf(page, chatId);
    const card = lines.findLast(({ t }) => t === 'card')?.card;
    // This runs again and again until the last line is there, so the ids of answered cards are
    // kept and none is answered twice.
    if (card && !answered.includes(card.id)) {
      // Nothing has gone out while the owner is asked.
      expect(await phone.sent('妈妈')).toEqual([]);
      answered.push(card.id);
      await rpc(page, 'cards.answer', { cardId: card.id, choice: 'once' });
    }
    return lines.find(({ text }) => text === '发好了');
  };
  await until(isOver, 'The answer');
  expect(answered.length).toBeGreaterThan(0);
  expect(await phone.sent('妈妈')).toEqual(['晚安']);
}, 120_000);

it('measures how an agent does, case by case', async () => {
  const { app, page, model, phone } = await start();
  // The first case can be checked. The second names a kind of check that isn't known, so it is
  // skipped and left out of the count, which reads 1 / 1.
  const cases = [
    {
      ...{ id: 'cup', category: 'shop', goal: '茶杯多少钱', expect: 'succeeded' },
      checks: [
        { type: 'answer_contains', all: ['39'] },
        { type: 'evidence_covers', groups: [['¥39.00']] },
        { type: 'screen_has', app: 'app:小店', text: '茶杯' },
      ],
    },
    { id: 'odd', category: 'shop', goal: '?', expect: 'succeeded', checks: [{ type: 'guess' }] },
  ];
  model.reply(call('phone_launch', { app: '小店' }), act({ action: 'tap', target: '茶杯' }), '39 元');
  await page.evaluate(() => localStorage.setItem('kq:phone-evals', 'true'));
  await page.keyboard.press('Control+Comma');
  const settings = page.getByRole('dialog', { name: '设置' });
  await settings.getByRole('button', { name: '手机远程' }).click();
  const file = { name: 'cases.json', mimeType: 'application/json', buffer: Buffer.from(JSON.stringify({ cases })) };
  await settings.getByLabel('评测').setInputFiles(file);
  const result = settings.getByText('1 / 1 通过');
  await result.waitFor({ timeout: 60_000 });
  const folder = /\.vibe\S+/.exec(await result.innerText())![0];
  const read = (name: string) => readFileSync(join(app.sandbox.library, folder, name), 'utf8');
  // Parsing the whole file works because one case ran and left one line.
  expect(JSON.parse(read('scores.jsonl'))).toMatchObject({ id: 'cup', passed: true, failure: null, calls: 3 });
  expect(JSON.parse(read('run.json'))).toMatchObject({ skipped: [{ id: 'odd', why: '不认识的核对项：guess' }] });
  expect(phone.calls).toContain('release');
}, 120_000);
