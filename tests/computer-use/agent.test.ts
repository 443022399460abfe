/*
 * Lets a scripted model use the desktop tools on real yad forms, and checks which approval cards
 * appear and what the model is told. call queues one tool call, runs a turn and reads the newest
 * tool result from the last request. References and snapshot ids found in an observation feed the
 * actions after it. The steps run in order: an approval given in a chat still counts in later
 * ones, and the last two use the same form.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Approval, SessionConfig } from '@lumivane/core/channels';
import { expect, it } from 'vitest';
import { runTurn } from '../dudor/steps.ts';
import { startFakeModel, textOf } from '../harness/fake-model.ts';
import { startApplication, step } from '../harness/index.ts';
import { startPrograms } from '../harness/programs/index.ts';

it('asks once for a program, each time for sending, and never fills in a password', {
  timeout: 120_000,
}, async (test) => {
  const programs = await startPrograms(test);
  const model = await startFakeModel('好了');
  const app = await startApplication({ files: { 'home/p/a.txt': '' }, env: { ...model.env, ...programs.env } });
  // The last request to the model carries the tool messages of the conversation so far, so the
  // final entry belongs to the latest call.
  const results = () =>
    model.requests
      .at(-1)!
      .body.messages.filter(({ role }) => role === 'tool')
      .map(textOf);
  // :H hides what is typed in the field. The button with code 0 makes yad print its fields, each
  // followed by a bar: a name and an empty password come out as 安娜||.
  const form = await programs.open('yad', [
    ...['--form', '--title=登录', '--field=名字', '--field=密码:H', '--button=发送:0', '--text=填写'],
  ]);
  const config: SessionConfig = { root: app.sandbox.path('home/p') };
  const call = async (name: string, args: object, answer: 'allow' | 'deny' = 'allow') => {
    model.reply({ tools: [{ name, args }] });
    const { cards } = await runTurn(app.page, '.vibe::1', config, '试试', answer);
    return { cards: cards.map(({ title }: Approval) => title), text: results().at(-1) ?? '' };
  };
  await step('lets a form be filled in and sent', async () => {
    expect(await call('desktop_apps', {})).toMatchObject({ cards: [], text: expect.stringContaining('- yad') });
    expect(model.requests[0]!.system).toContain('desktop_observe');
    expect((await call('desktop_observe', { app: 'Lumivane' })).text).toContain('app_');
    const seen = await call('desktop_observe', { app: 'yad' });
    // This first look at yad asks for the program. Filling in the name afterwards brings no
    // further card.
    expect(seen.cards).toEqual(['让 AI 读取、操作「yad」']);
    const snapshot_id = /快照 (\S+)/.exec(seen.text)?.[1];
    // References stand at the start of a line, as in e5 textfield 「名字」, which would give e5.
    const [secret, name, send] = ['textfield 「密码」', 'textfield 「名字」', 'button 「发送」'].map(
      (pattern) => new RegExp(`^(e\\d+) ${pattern}`, 'm').exec(seen.text)?.[1],
    );
    const act = (steps: object[], answer?: 'allow' | 'deny') =>
      call('desktop_act', { app: 'yad', snapshot_id, steps, observe_after: false }, answer);
    // The password is refused without a card, so the user is not even offered the choice to allow
    // it.
    const refused = await act([{ action: 'set_value', ref: secret, value: 'x' }]);
    expect(refused).toEqual({ cards: [], text: expect.stringContaining('你不能替用户填') });
    expect((await act([{ action: 'set_value', ref: name, value: '安娜' }])).text).toContain('已送达');
    const title = '可能是提交 / 发送 / 删除：在「yad」里操作';
    expect(await act([{ action: 'click', ref: send }], 'deny')).toMatchObject({ cards: [title], text: /拒绝/ });
    expect(form.output()).toBe('');
    // Pressing the send button asks anew although the program is already approved, and the denial
    // just before has left the form unsent.
    expect((await act([{ action: 'click', ref: send }])).cards).toEqual([title]);
    await expect.poll(form.output).toBe('安娜||\n');
  });

  await step('lets it plan only', async () => {
    const planned = { ...config, perm: 'plan' as const };
    model.reply({ tools: [{ name: 'desktop_launch', args: { app: 'galculator' } }] });
    const { cards } = await runTurn(app.page, '.vibe::1', planned, '打开', 'allow');
    // When only planning, the launch brings no card; its result points to exit_plan_mode.
    expect([cards, results().at(-1)]).toEqual([[], expect.stringContaining('exit_plan_mode')]);
  });

  // Opened outside the steps because the crash at the end needs the same form, still unsent.
  const left = await programs.open('yad', ['--form', '--field=名字', '--button=发送:0', '--text=填写']);
  await step('lets Dudor fill in a form', async () => {
    // On Dudor too, two lists of steps are done one after the other.
    const dudor: SessionConfig = { ...config, engine: 'pro', perm: 'bypass' };
    model.reply({ tools: [{ name: 'desktop_observe', args: { app: 'yad' } }] });
    await runTurn(app.page, '.vibe::2', dudor, '看看');
    const shown = results().at(-1)!;
    const set = (value: string) => ({ action: 'set_value', ref: /^(e\d+) textfield/m.exec(shown)?.[1], value });
    const fill = (...given: object[]) => ({
      name: 'desktop_act',
      args: { app: 'yad', snapshot_id: /快照 (\S+)/.exec(shown)?.[1], steps: given },
    });
    // One reply holds two calls. The first sets 一, waits 1500 ms and sets 二; the second sets 三.
    // Run side by side, 二 would land last, so a final 三 proves the order.
    model.reply({ tools: [fill(set('一'), { action: 'wait', ms: 1500 }, set('二')), fill(set('三'))] });
    await runTurn(app.page, '.vibe::2', dudor, '填写');
    expect(JSON.stringify(await programs.ask('snapshot', '--app', 'yad'))).toContain('"三"');
  });

  await step('crashes before the button is reached', async () => {
    // A crash ends what is under way, before it reaches the button.
    const again = await call('desktop_observe', { app: 'yad' });
    const [, button] = /^(e\d+) button 「发送」/m.exec(again.text)!;
    // The long wait before the click leaves time to kill the application in between.
    const steps = [
      { action: 'wait', ms: 2500 },
      { action: 'click', ref: button },
    ];
    const args = { app: 'yad', snapshot_id: /快照 (\S+)/.exec(again.text)?.[1], steps };
    model.reply({ tools: [{ name: 'desktop_act', args }] });
    // The turn cannot finish once its application is killed, so it is not awaited and its failure
    // is dropped.
    void runTurn(app.page, '.vibe::1', { ...config, perm: 'bypass' }, '试试').catch(() => {});
    await expect.poll(() => programs.calls(app.sandbox.path('data/desktop/ad-home')).at(-1)?.[0]).toBe('batch');
    app.process.kill('SIGKILL');
    // 4000 ms outlast the 2500 ms wait, so a click that had survived the crash would show by now.
    // No output and no exit code mean that the form is still open.
    await sleep(4000);
    expect([left.output(), left.process.exitCode]).toEqual(['', null]);
  });
  await model.close();
});
