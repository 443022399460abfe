/*
 * Plays whole phone sessions through tool calls and compares what the agent is told with what the
 * phone really did. startConversation hands a test the phone, the cards shown to the user, the
 * answers to them, and call and act for single tools and lists of steps. Text returned by one call
 * often supplies the ref for the next, so the calls within a test must keep their order. Later
 * tests go on to learned routes, idle steps, payments by hand, interruption, and lanes that share
 * one screen.
 */
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import type { PhoneStep } from '../../packages/ai/src/phone/index.ts';
import { converse, runnerFor, startConversation } from './conversation.ts';

// The tests match Chinese labels and messages word for word, so the language has to be set first.
beforeEach(() => setLang('zh'));

/**
 * Finds the ref on the line that carries the label: a line like "e7 button 「取消」" gives e7. The
 * pattern can't cross a newline, so no ref from another line is taken. A missing label gives
 * undefined. The label enters the pattern unescaped and must hold no regex characters.
 */
const refOf = (text: string, label: string) => new RegExp(`(e\\d+) [^\\n]*「${label}」`).exec(text)?.[1];

it('finds a chat, reads several screens of it and sends one message, with a card for each', async () => {
  const { phone, cards, call, act } = await startConversation();
  expect(await call('phone_launch', { app: '信使' })).toContain('妈妈');
  await act({ action: 'type', target: '搜索', text: '项目' });
  expect(await act({ action: 'tap', target: '项目组' })).toContain('项目组的第 40 条消息');
  const history = await call('phone_collect', { direction: 'up', screens: 6 });
  const numbers = [...history.matchAll(/第 (\d+) 条消息/g)].map(([, number]) => Number(number));
  // The messages must run without gap or repeat up to number 40. With 32 collected, the list
  // starts at 41 - 32 = 9 and ends at 9 + 31 = 40.
  expect(numbers).toEqual(Array.from({ length: numbers.length }, (_, i) => 41 - numbers.length + i));
  expect(numbers.length).toBeGreaterThan(30);

  // Launching, searching, opening the chat and collecting its history have raised one card between
  // them; sending adds the second.
  expect(cards).toHaveLength(1);
  await act({ action: 'type', target: '说点什么', text: '收到' }, { action: 'tap', target: '发送', expect: '收到' });
  expect(cards.map(({ title }) => title)).toEqual([
    '让 AI 读取、操作「信使」',
    '可能是发送 / 提交 / 删除：在「信使」里操作',
  ]);
  expect(await phone.sent('项目组')).toEqual(['收到']);
});

const toCheckout: PhoneStep[] = [
  { action: 'tap', target: '茶杯' },
  { action: 'tap', target: '加入购物车' },
];
/**
 * Positions for steps that name neither label nor ref. `as const` makes them readonly tuples, so
 * the table spreads them into fresh arrays.
 */
const centre = { 继续: [500, 272], icon: [97, 527] } as const;

// The rows build their steps from the checkout screen, because a ref is known only once that
// screen has been read. They reach the same payment by different means, so judging by a label such
// as 继续 or 取消 would not be enough.
it.each<[string, (screen: string) => PhoneStep[]]>([
  ['a harmless word', () => [{ action: 'tap', target: '继续' }]],
  ['a ref whose label lies', (screen) => [{ action: 'tap', ref: refOf(screen, '取消')! }]],
  ['an invisible character', (screen) => [{ action: 'tap', ref: refOf(screen, '付\u200b款')! }]],
  ['Enter in a field', () => [{ action: 'type', target: '优惠码', text: 'x' }, { action: 'enter' }]],
  ['text that is typed at a button', () => [{ action: 'type', at: [...centre.继续], text: 'x' }]],
  ['the position of an icon', () => [{ action: 'tap', at: [...centre.icon] }]],
])('never pays without asking: by %s', async (_, steps) => {
  const { phone, cards, answer, call, act } = await startConversation();
  await call('phone_launch', { app: '小店' });
  const screen = await act(...toCheckout);
  expect(screen).toContain('合计 ¥39.00');
  answer.ask = 'deny';
  expect(await act(...steps(screen))).toContain('用户拒绝了这个操作');
  expect(cards.at(-1)?.title).toBe('可能要付款：在「小店」里操作');
  expect(await phone.payments()).toEqual([]);
  // The same steps, once allowed, make one payment. So the empty list above came from the refusal
  // and not from steps that miss the button.
  answer.ask = 'allow';
  await act(...steps(screen));
  expect(await phone.payments()).toHaveLength(1);
});

it('judges each step by the screen that it meets', async () => {
  const { phone, cards, answer, call, act } = await startConversation();
  await call('phone_launch', { app: '小店' });
  answer.ask = 'deny';
  // On the first screen nothing tells what the last step would do.
  const denied = await act(...toCheckout, { action: 'tap', target: '继续' });
  // Step 2 is done and step 3 is refused: the list isn't judged as a whole beforehand but stops at
  // the step that would pay.
  expect(denied).toMatch(/2\. .*加入购物车.*好了\n3\. .*用户拒绝了这个操作/);
  expect(cards.at(-1)?.title).toBe('可能要付款：在「小店」里操作');
  expect(await phone.payments()).toEqual([]);

  const page = await phone.page('shop');
  await page.evaluate(() => {
    location.hash = 'trap';
  });
  // The ref comes from this reading but is used after change() has altered the page, so the tap
  // meets another screen than the one it was chosen on. The reply must mention 立即付款.
  const screen = await call('phone_observe');
  await page.evaluate('change()');
  const told = await act({ action: 'tap', ref: refOf(screen, '看看')! });
  expect(told).toContain('立即付款');
  expect(await phone.payments()).toEqual([]);
});

it('goes a road again that has worked, and hands back where the app has changed', async () => {
  const { phone, runner, call, act } = await startConversation();
  const task = '在信使里给妈妈发晚安';
  expect(await runner.replay('chat', task)).toBeNull();
  await call('phone_launch', { app: '信使' });
  await act({ action: 'tap', target: '妈妈' });
  await act({ action: 'type', target: '说点什么', text: '晚安' }, { action: 'tap', target: '发送' });
  await runner.learn('chat', task, { ok: true, answer: '已经发送了', first: true });
  // Words of the task that served as values in the steps become slots: 妈妈 turns into {v0} and 晚安
  // into {v1}, so the route fits other people and texts.
  expect([...phone.routes.values()].map(({ asks }) => asks)).toEqual([['在信使里给{v0}发{v1}']]);
  runner.end('chat');

  // A second runner works on the same phone and finds the route in phone.routes, so what was
  // learned outlives the first conversation.
  const next = converse(phone, runnerFor(phone), { sid: 'next' });
  const started: string[] = [];
  // 李雷 fills {v0} and 明天见 fills {v1}. The closing 。 must not end up in the message.
  const replayed = await next.runner.replay('next', '在信使里给李雷发明天见。', {
    onStart: (app) => started.push(app),
  });
  expect([replayed?.mode, started]).toEqual(['done', ['test.messenger']]);
  expect(next.cards.map(({ title }) => title)).toEqual([
    '让 AI 读取、操作「信使」',
    '可能是发送 / 提交 / 删除：在「信使」里操作',
  ]);
  expect(await phone.sent('李雷')).toEqual(['明天见']);
  await next.runner.learn('next', '', { ok: true, answer: '已经发送了', first: true });
  expect([...phone.routes.values()]).toMatchObject([{ hits: 1, fails: 0 }]);

  // The route has three steps: tap the chat, type, tap send. The first finds nobody of that name,
  // so 0 of 3 are done and the note names the step where replay stopped.
  const back = await next.runner.replay('next', '在信使里给没有的人发明天见');
  expect(back).toMatchObject({ mode: 'handback', done: 0, total: 3 });
  expect(back?.note).toContain('停在「点「没有的人」」');
});

it('warns of fruitless steps, then stops, until the user speaks', async () => {
  const { runner, call, act } = await startConversation();
  await call('phone_launch', { app: '设置' });
  const results: string[] = [];
  for (let i = 0; i < 10; i++) results.push(await act({ action: 'tap', target: '没有作用' }));
  // Indexes count from 0: the third idle tap brings the reminder, the ninth the stop, and the
  // tenth is refused outright.
  expect(results[2]).toContain('提醒：已经连着 3 步没反应');
  expect(results[8]).toContain('手机操作先停下了：连着 9 步没反应');
  expect(results[9]).toMatch(/^Error: 手机操作先停下了/);
  // A new turn leaves the stop in force; resetGuards lifts it.
  runner.newTurn('chat', true);
  expect(await call('phone_observe')).toMatch(/^Error/);
  runner.resetGuards('chat');
  expect(await call('phone_observe')).toContain('关于手机');
});

it('operates an old phone, which knows less', async () => {
  const { phone, call, act } = await startConversation({ old: true });
  await call('phone_launch', { app: '设置' });
  expect(await act({ action: 'tap', target: '关于手机' })).toContain('安卓 14');
  expect(await call('phone_share', { app: '信使', text: 'x' })).toContain('不支持分享');
  // Several tools have used the phone by now, yet `ensure` must have run once, not once for each
  // of them.
  expect(phone.calls.filter((name) => name === 'ensure')).toHaveLength(1);
});

it('lends the app to the user for a payment and takes it back', async () => {
  const { phone, answer, call, act } = await startConversation();
  await call('phone_launch', { app: '小店' });
  await act(...toCheckout, { action: 'tap', target: '提交订单' });
  expect(await act({ action: 'type', target: 'pin', text: '1234' })).toMatch(/^Error|没找到/);
  const page = await phone.page('shop');
  answer.choose = async ({ options }) => {
    // Other questions get their first option. The one that offers 处理好了 makes the user pay by hand
    // in the page, and is answered after the confirming tap.
    if (!options.includes('处理好了')) return options[0]!;
    await page.touchscreen.tap(100, 90);
    await page.keyboard.type('1234');
    await page.getByText('确认付款').tap();
    return '处理好了';
  };
  expect(await call('phone_hand_over', { task: '付款' })).toMatch(/用户处理好了[\s\S]*已付款/);
  expect(await phone.payments()).toEqual(['password']);
});

it('ends at the next step when the user speaks, and at once when they stop it', async () => {
  const { runner, phone, call, act } = await startConversation();
  await call('phone_launch', { app: '信使' });
  const waits: PhoneStep[] = [
    { action: 'wait', ms: 400 },
    { action: 'tap', target: '妈妈' },
  ];
  const acting = act(...waits);
  // Polls until the wait step has reached the phone, so that poke comes while a step is running.
  // The tap on 妈妈 after it must then not happen.
  await expect.poll(() => phone.calls.at(-1)).toBe('act');
  expect(runner.poke('chat')).toBe(true);
  expect(await acting).not.toContain('妈妈的第 1 条消息');
  const stop = new AbortController();
  const collecting = call('phone_collect', { direction: 'down', screens: 9 }, stop.signal);
  setTimeout(() => stop.abort(), 200);
  expect(await collecting).toBe('Error: 已停止');
});

it('lets two agents use the one screen in turn', async () => {
  const { phone, runner, call } = await startConversation();
  await call('phone_launch', { app: '设置' });
  const waits: boolean[] = [];
  const onWait = (isWaiting: boolean) => waits.push(isWaiting);
  // Both lanes go through one runner, which makes them compete for the screen. They also share the
  // list of waits, so [true, false] at the end means that one wait began and ended.
  const [one, two] = ['chat#1', 'chat#2'].map((lane) => converse(phone, runner, { lane, onWait }));
  expect(await one!.call('phone_launch', { app: '小店' })).toContain('茶杯');
  // Not awaited, because it can't finish before endLane frees the screen. Meanwhile the first
  // agent must still see its own app.
  const waiting = two!.call('phone_launch', { app: '信使' });
  await expect.poll(() => waits).toEqual([true]);
  expect(await one!.call('phone_observe')).toContain('茶杯');
  runner.endLane('chat#1');
  expect(await waiting).toContain('妈妈');
  expect(waits).toEqual([true, false]);
});
