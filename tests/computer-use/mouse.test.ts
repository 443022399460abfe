import type { AdEnvelope, AdNode, AdSnapshotData, AdWindow } from '@lumivane/ai/desktop';
import type { Approval, Rect, SessionConfig } from '@lumivane/core/channels';
import { expect, it } from 'vitest';
import { runTurn } from '../dudor/steps.ts';
import { startFakeModel, textOf } from '../harness/fake-model.ts';
import { startApplication } from '../harness/index.ts';
import { startPrograms } from '../harness/programs/index.ts';

const flat = (node: AdNode): AdNode[] => [node, ...(node.children ?? []).flatMap(flat)];

it('borrows the mouse for one program, and gives it back at once when asked', { timeout: 180_000 }, async (test) => {
  const programs = await startPrograms(test, { monitors: true });
  const model = await startFakeModel('好了');
  await programs.open('galculator');
  const app = await startApplication({ files: { 'home/p/a': '' }, env: { ...model.env, ...programs.env } });
  const config: SessionConfig = { root: app.sandbox.path('home/p') };
  const results = () =>
    model.requests
      .at(-1)!
      .body.messages.filter(({ role }) => role === 'tool')
      .map(textOf);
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
  const inWindow = async (name: string) => {
    const { x, y, width, height } = await placeOf(name);
    return { x: x - calculator.bounds!.x + width / 2, y: y - calculator.bounds!.y + height / 2 };
  };

  const onSeven = { action: 'click', window_id: calculator.id, ...(await inWindow('7')) };

  programs.point(700, 800);
  const clicked = await call('desktop_pointer', onSeven);
  expect(clicked.cards).toEqual([
    '让 AI 读取、操作「galculator」',
    '按坐标点击：在「galculator」里',
    '借用你的鼠标键盘 120 秒？',
  ]);
  expect(clicked.text).toMatch(/^click 窗口 w-\d+ 的 .*已送达/);
  expect(JSON.stringify(await read())).toContain('"7"');
  // The turn is over, and its banner gone.
  await expect.poll(programs.windowCount).toBe(2);

  const from = await inWindow('1');
  const drag = { action: 'drag', window_id: calculator.id, ...from, to_x: from.x + 150, to_y: from.y };
  model.reply(
    { tools: [{ name: 'desktop_pointer', args: drag }] },
    { tools: [{ name: 'desktop_pointer', args: onSeven }] },
  );
  const turn = runTurn(app.page, '.vibe::1', config, '试试', 'allow');
  await expect.poll(async () => (await programs.mouse()).isPressed, { timeout: 20_000, interval: 10 }).toBe(true);
  const banner = app.page
    .context()
    .pages()
    .find((page) => page.url() === 'about:blank')!;
  await banner.evaluate(() => document.querySelector('button')!.click());
  await expect.poll(async () => (await programs.mouse()).isPressed, { interval: 10 }).toBe(false);
  const stopped = await programs.mouse();
  const { cards } = await turn;
  expect(cards).toHaveLength(3);
  expect(results().slice(-2)).toEqual(Array(2).fill(expect.stringContaining('用户收回了鼠标键盘')));
  expect(await programs.mouse()).toEqual(stopped);
  expect(await programs.windowCount()).toBe(2);
  await model.close();
});
