/*
 * Drives the desktop pointer tool end to end: a fake model asks for clicks and drags, the
 * application carries them out on a real calculator window, and the tests look at the calculator
 * and the pointer. Coordinates start as screen bounds in a snapshot and are turned into positions
 * inside the window before they go to the tool. The steps of the first test share one application,
 * one calculator and one model, so their order matters and the step that quits comes last. The
 * second test takes the same click through a bot's chat, where a card has to be answered first.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { AdEnvelope, AdNode, AdSnapshotData, AdWindow } from '@lumivane/ai/desktop';
import type { Approval, Rect, SessionConfig } from '@lumivane/core/channels';
import { expect, it, onTestFinished } from 'vitest';
import { linesOf, rpc, until } from '../bots/steps.ts';
import { runTurn } from '../dudor/steps.ts';
import { startFakeModel, textOf } from '../harness/fake-model.ts';
import { startApplication, step } from '../harness/index.ts';
import { startPrograms } from '../harness/programs/index.ts';

/**
 * Lists a node before its descendants, depth first. A node without `children` gives just itself,
 * so `find` on the result searches the whole tree.
 */
const flat = (node: AdNode): AdNode[] => [node, ...(node.children ?? []).flatMap(flat)];

it('borrows the mouse for one program, and gives it back at once when asked', { timeout: 180_000 }, async (test) => {
  const programs = await startPrograms(test, { monitors: true });
  const model = await startFakeModel('好了');
  await programs.open('galculator');
  const app = await startApplication({ files: { 'home/p/a': '' }, env: { ...model.env, ...programs.env } });
  const config: SessionConfig = { root: app.sandbox.path('home/p') };
  // Takes the tool messages from the newest request the model received. A result turns up there
  // once the application has sent it back to the model, so this is read after a tool has answered.
  const results = () =>
    model.requests
      .at(-1)!
      .body.messages.filter(({ role }) => role === 'tool')
      .map(textOf);
  // Queues one tool call as the model's next reply and runs a whole turn, with cards answered by
  // "allow". The titles of the cards come from the turn, and the text is the last tool result the
  // model was sent.
  const call = async (name: string, args: object) => {
    model.reply({ tools: [{ name, args }] });
    const { cards } = await runTurn(app.page, '.vibe::1', config, '试试', 'allow');
    return { cards: cards.map(({ title }: Approval) => title), text: results().at(-1)! };
  };
  const read = async () => (await programs.ask('snapshot', '--app', 'galculator')) as AdEnvelope<AdSnapshotData>;
  const placeOf = async (name: string): Promise<Rect> => {
    const { data } = await read();
    return flat(data!.tree!).find((one) => one.role === 'button' && one.name === name)!.bounds!;
  };
  const windows = async () => (await programs.ask('list-windows')).data as AdWindow[];
  const calculator = (await windows()).find(({ app_name }) => app_name === 'galculator')!;
  // Gives the middle of a button, counted from the window's top left corner. With the window at x
  // 700 and a button at x 740 that is 40 wide, x becomes 740 - 700 + 20 = 60. The window's bounds
  // were read once above, so this holds as long as the calculator isn't moved.
  const inWindow = async (name: string) => {
    const { x, y, width, height } = await placeOf(name);
    return { x: x - calculator.bounds!.x + width / 2, y: y - calculator.bounds!.y + height / 2 };
  };

  /** Resolves in the middle of the drag. */
  async function pressed(turn: Promise<unknown>): Promise<void> {
    // Set once the turn ends, so that a drag which was refused or failed ends the loop below with
    // the last tool result instead of running into the test's timeout.
    let isOver = false;
    const end = () => {
      isOver = true;
    };
    // `end` takes a rejection as well. The turn that is cut off by quitting is awaited nowhere
    // else, and its failure would otherwise be an unhandled rejection.
    turn.then(end, end);
    while (!(await programs.mouse()).isPressed) {
      if (isOver) throw new Error(`Nothing was dragged: ${results().at(-1)}`);
      await sleep(5);
    }
  }
  const onSeven = { action: 'click', window_id: calculator.id, ...(await inWindow('7')) };

  await step('lends the mouse for a click', async () => {
    programs.point(700, 800);
    const clicked = await call('desktop_pointer', onSeven);
    // One click asks three things, in this order: access to the program, the click itself, and the
    // loan of mouse and keyboard.
    expect(clicked.cards).toEqual([
      '让 AI 读取、操作「galculator」',
      '按坐标点击：在「galculator」里',
      '借用你的鼠标键盘 120 秒？',
    ]);
    expect(clicked.text).toMatch(/^click 窗口 w-\d+ 的 .*已送达/);
    // The program may still be busy with the click.
    await expect.poll(async () => JSON.stringify(await read())).toContain('"value":"7"');
    // The turn is over, and its banner gone.
    await expect.poll(programs.windowCount).toBe(2);
  });

  // However long it takes to press the button, or to quit, the drag goes on until then.
  app.sandbox.write({ 'data/desktop/ad-home/hold': '' });
  const from = await inWindow('1');
  // Goes 150 pixels to the right at the same height, starting on the button "1".
  const drag = { action: 'drag', window_id: calculator.id, ...from, to_x: from.x + 150, to_y: from.y };
  await step('takes it back in a drag', async () => {
    // Both calls belong to one turn. The click is queued behind the drag to show that taking the
    // mouse back also holds for what the model tries next.
    model.reply(
      { tools: [{ name: 'desktop_pointer', args: drag }] },
      { tools: [{ name: 'desktop_pointer', args: onSeven }] },
    );
    // Not awaited yet, because the banner has to be pressed while the drag is still under way.
    const turn = runTurn(app.page, '.vibe::1', config, '试试', 'allow');
    await pressed(turn);
    const banner = app.page
      .context()
      .pages()
      .find((page) => page.url() === 'about:blank')!;
    // Clicks from the page's own script, which leaves alone the pointer that the drag is holding.
    await banner.evaluate(() => document.querySelector('button')!.click());
    await expect.poll(async () => (await programs.mouse()).isPressed, { interval: 10 }).toBe(false);
    // Noted right after the release and compared again once the turn is over. Had the drag gone
    // on, or had the second call clicked, the pointer would be elsewhere.
    const stopped = await programs.mouse();
    const { cards } = await turn;
    // The drag accounts for these three, as the click did above, so the refused second call
    // brought up no card.
    expect(cards).toHaveLength(3);
    expect(results().slice(-2)).toEqual(Array(2).fill(expect.stringContaining('用户收回了鼠标键盘')));
    expect(await programs.mouse()).toEqual(stopped);
    await expect.poll(programs.windowCount).toBe(2);
  });

  await step('keeps it out of Lumivane', async () => {
    const own = (await windows()).find(({ title }) => title === 'Lumivane')!;
    // No cards at all: the call is turned down before anybody is asked.
    const refused = { cards: [], text: expect.stringContaining('这是 lumivane 自己') };
    expect(await call('desktop_pointer', { action: 'click', window_id: own.id, x: 50, y: 50 })).toEqual(refused);
  });

  await step('quits in a drag', async () => {
    // Neither a button held down nor a banner outlives the application.
    model.reply({ tools: [{ name: 'desktop_pointer', args: drag }] });
    await pressed(runTurn(app.page, '.vibe::1', config, '试试', 'allow'));
    await app.quit();
    // The one window left is the calculator, which the harness started and which therefore
    // outlives the application.
    expect([(await programs.mouse()).isPressed, await programs.windowCount()]).toEqual([false, 1]);
  });
  await model.close();
});

it('lends the mouse to a bot for what its owner has allowed', { timeout: 180_000 }, async (test) => {
  const programs = await startPrograms(test, { monitors: true });
  await programs.open('galculator');
  // The application isn't running yet, so the calculator's window is the first in the list.
  const [calculator] = (await programs.ask('list-windows')).data as AdWindow[];
  const { data } = (await programs.ask('snapshot', '--app', 'galculator')) as AdEnvelope<AdSnapshotData>;
  const { x, y, width, height } = flat(data!.tree!).find(({ role, name }) => role === 'button' && name === '7')!
    .bounds!;
  const point = { x: x - calculator!.bounds!.x + width / 2, y: y - calculator!.bounds!.y + height / 2 };
  // Chooses its reply from the request alone. "按一下 7" leads to `desktop_apps`, the list of running
  // programs to the click, and the click's result to "按好了". Requests without tools are dealt with
  // first: they want a decision, and "ask" is what passes the matter on to the owner.
  const model = await startFakeModel(({ last, tools }) => {
    if (tools.length === 0) return '{"decision":"ask"}';
    if (last.includes('click 窗口')) return '按好了';
    const click = { action: 'click', window_id: calculator!.id, ...point };
    if (last.includes('正在运行的应用')) return { tools: [{ name: 'desktop_pointer', args: click }] };
    return { tools: [{ name: 'desktop_apps', args: {} }] };
  });
  onTestFinished(model.close);
  const { page } = await startApplication({ env: { ...model.env, ...programs.env } });
  type Created = { bot: { id: string }; config: { primaryChat: string } };
  const { bot, config } = await rpc<Created>(page, 'bots.create', { name: '小满' });
  const chatId = config.primaryChat;
  // Has to come before the message is sent, since the bot's first reply already calls a desktop
  // tool.
  await rpc(page, 'bots.config.set', { id: bot.id, patch: { tools: { desktop: true } } });
  await rpc(page, 'chat.send', { chatId, text: '按一下 7' });
  const card = await until(async () => (await linesOf(page, chatId)).find(({ t }) => t === 'card')?.card, 'The card');
  expect(card.detail).toContain('galculator · click w-');
  // Until this answer the click waits, so the calculator can't show its 7 before it.
  await rpc(page, 'cards.answer', { cardId: card.id, choice: 'once' });
  await until(async () => (await linesOf(page, chatId)).find(({ text }) => text === '按好了'), 'The answer');
  const shown = async () => JSON.stringify(await programs.ask('snapshot', '--app', 'galculator'));
  await expect.poll(shown).toContain('"value":"7"');
  await expect.poll(programs.windowCount).toBe(2);
});
