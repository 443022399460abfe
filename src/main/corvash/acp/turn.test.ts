// From the prompt on, and between turns.
import { existsSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { KvEvent } from '@lumivane/core/channels';
import { describe, expect, it, type TestContext } from 'vitest';
import { acpDoes } from '../../../../tests/harness/acp-agent.ts';
import { openAcpChat } from '../../../../tests/harness/acp-chat.ts';
import { gate, type Reply } from '../../../../tests/harness/fake-model.ts';
import { until } from '../../../../tests/harness/shell-chat.ts';
import type { FollowSpec, TurnCtl } from '../adapter/index.ts';

const OPTIONS = { timeout: 120_000, concurrent: true };
const WELL = { aborted: false, failed: false };

describe('a turn', OPTIONS, () => {
  it.for([
    [undefined, 'One. | Two.'],
    ['echoes', 'One. | Two.'],
    ['cancels', 'One| Two.'],
    ['rejects', 'One(lost). '],
  ] as const)('passes an interjection to an agent that %s it', async ([second, shown], test) => {
    const chat = await openAcpChat(test, { second });
    const rest = gate();
    chat.model.reply({ text: ['One', rest, '. '] }, 'Two.');
    const turn = chat.send('Work');
    await until(turn.said);
    // Writes the callback into the stream, so `said()` shows when it came: `One. | Two.` is read
    // after a whole first answer, `One| Two.` after one cut short, and `One(lost). ` is a refusal
    // while the first answer goes on.
    const mark = (text: string) => () => turn.events.push({ type: 'delta', text });
    expect(await turn.ctl.steer!('Aside', [], mark('| '), mark('(lost)'))).toBe('pending');
    // A cancel or refusal shows as text after `One`; the other two agents show nothing yet, so the
    // arrival of the second prompt is awaited instead. Were the gate opened sooner, the first
    // answer could end the turn before the interjection came.
    await until(() => (second === 'rejects' || second === 'cancels' ? turn.said() !== 'One' : chat.agent.prompts()[1]));
    rest.open();
    expect([await turn.ended, turn.said(), chat.agent.heard('session/cancel')]).toEqual([WELL, shown, []]);
    // Even where two prompts were answered, the turn closes once and takes the stop reason of the
    // last answer, not that of a cancelled first one.
    expect([turn.of('assistant_end')[0]!.stopReason, turn.of('done').length]).toEqual(['stop', 1]);
    expect(await turn.ctl.steer!('Late')).toBe(false);
  });

  it('gives an unread interjection back when the agent dies', async (test) => {
    const chat = await openAcpChat(test);
    const after = gate();
    chat.model.reply({ after, ...acpDoes.exit('Oops') });
    const turn = chat.send('Work');
    // Once the model has been asked, the prompt is with the agent and unanswered, so `steer` has
    // something to follow.
    await chat.model.request(0);
    const told: string[] = [];
    await turn.ctl.steer!(
      'Aside',
      [],
      () => told.push('read'),
      () => told.push('lost'),
    );
    after.open();
    expect([(await turn.ended).failed, told]).toEqual([true, ['lost']]);
  });

  it.for([
    ['and keeps an agent that cancels', {}, 1],
    ['and an agent that does not cancel', { 'session/cancel': 'hangs' }, 0],
  ] as const)('ends its command at a stop, %s', async ([, fails, left], test) => {
    // An agent that hangs on the cancel loses its process when the grace time runs out, hence no
    // process is left in the second case.
    const chat = await openAcpChat(test, { fails }, { level: 'bypass' });
    chat.model.reply(acpDoes.run('tail -f /dev/null'));
    const turn = chat.send('Work');
    await chat.started('tail -f /dev/null');
    turn.ctl.abort!();
    expect(await turn.ended).toEqual({ aborted: true, failed: false });
    // With `left` at 0 the condition is false for any process, so it holds once the list is empty.
    // With 1 it holds once no command contains `tail`, and the agent may stay.
    await until(async () => (await chat.processes()).every(({ command }) => left && !command.includes('tail')));
    expect([(await chat.processes()).length, chat.agent.heard('session/cancel').length]).toEqual([left, 1]);
  });

  it.for([
    ['half an answer', '{"jsonrpc":"2.0","id":4,"result":{"stop\n'],
    ['an answer that is no record', '{"jsonrpc":"2.0","id":4,"result":"junk"}\n'],
    ['a request that is too long', `{"id":7,"method":"session/request_permission","params":"${'x'.repeat(9e6)}"}\n`],
    ['mere words', 'Segmentation fault\n'],
  ] as const)('ends with an error when nothing follows %s, and the next one resumes', async ([, garbage], test) => {
    const chat = await openAcpChat(test, {}, { env: { KQ_CORVASH_TEST_GARBAGE_MS: '100' } });
    chat.model.reply(acpDoes.print(garbage));
    // Nobody opens this gate, so the agent stays silent after the garbage. A valid message would
    // let the turn go on.
    chat.model.always({ after: gate(), text: 'Never' });
    const turn = await chat.turn('Work');
    expect(turn.events.slice(-2)).toMatchObject([{ message: expect.stringContaining('无法解析') }, { type: 'done' }]);
    // Giving up stops the process, so the next turn starts a new one, which has to resume the
    // session.
    await chat.processesGone();
    chat.model.always('Fine');
    expect([(await chat.turn('Again')).said(), chat.agent.heard('session/resume').length]).toEqual(['Fine', 1]);
  });

  it('lets stray words pass while a tool runs, and when a message follows', async (test) => {
    const chat = await openAcpChat(test, {}, { env: { KQ_CORVASH_TEST_GARBAGE_MS: '100' } });
    const call = { sessionUpdate: 'tool_call', toolCallId: 'c', title: 'Build' };
    // Each pause is four times the limit of 100 ms. The first passes while the tool call is open,
    // the second after its completion has come as a valid message, so neither may end the turn.
    const pause = (reply: Reply) => () => sleep(400, reply);
    chat.model.reply({ tools: [...acpDoes.update(call).tools!, ...acpDoes.print('Building\n').tools] });
    chat.model.reply(pause(acpDoes.update({ ...call, status: 'completed' })), pause({ text: 'Built' }));
    expect((await chat.turn('Work')).result).toEqual(WELL);
  });

  it.for([
    ['in/../a.md', true],
    ['out/../a.md', false],
    ['out/a.md', false],
  ] as const)('lets %s be written unasked only if that surely stays in the project', async ([path, written], test) => {
    const files = { 'project/in/kept': '', 'home/deep/kept': '' };
    const chat = await openAcpChat(test, {}, { level: 'edits', files });
    // `out` links to a folder in the home folder, so the system takes `out/../a.md` to be a file
    // there, although its text reads like one in the project. `in` is a real folder, and
    // `in/../a.md` stays inside.
    symlinkSync(join(chat.home, 'deep'), join(chat.root, 'out'));
    // A write that is asked about gets denied, so a file that exists afterwards was written
    // without asking.
    chat.approvals.answers.push('deny');
    // Put together as text, since `join` would fold `out/..` away and the link would not be tried.
    chat.model.reply(acpDoes.write(`${chat.root}/${path}`, 'text'));
    await chat.turn('Work');
    expect(existsSync(`${chat.root}/${path}`)).toBe(written);
  });

  const offered = (...kinds: string[]) => kinds.map((kind) => ({ optionId: kind, name: kind, kind }));
  const asking = (toolCall: object, options = offered('allow_once', 'reject_once')) =>
    acpDoes.request('session/request_permission', { toolCall: { toolCallId: 'c', ...toolCall }, options });
  // Three files in one request: the answers queued below are allow, then deny, so the second card
  // settles it and the third file is not shown.
  const content = ['a', 'b', 'c'].map((path) => ({ type: 'diff', path, newText: '' }));
  // The last column counts the cards shown, 0 being a refusal without asking. With `allow_always`
  // as the sole option the card is shown and allowed, yet the agent hears `cancelled`, because a
  // permission for good is not given.
  it.for([
    ['an approval that names no command', asking({ kind: 'execute', title: 'ls' }), 'reject_once', 0],
    ['an approval that names no path', asking({ kind: 'edit' }), 'reject_once', 0],
    ['an edit whose second file is denied', asking({ kind: 'edit', content }), 'reject_once', 2],
    ['what can only be allowed for good', asking({ title: 'Thing' }, offered('allow_always')), 'cancelled', 1],
    ['a question', acpDoes.request('elicitation/create', { message: '?', mode: 'x-own' }), 'decline', 0],
    ['to read a file for it', acpDoes.request('fs/read_text_file', { path: '/a' }), '-32601', 0],
  ] as const)('refuses %s', async ([, request, answer, cards], test) => {
    const chat = await openAcpChat(test);
    chat.approvals.answers.push('allow', 'deny', 'allow');
    chat.model.reply(request);
    expect((await chat.turn('Work')).result).toEqual(WELL);
    expect([chat.model.requests[1]!.last, chat.approvals.shown.length]).toEqual([
      expect.stringContaining(answer),
      cards,
    ]);
  });
});

describe('between turns', OPTIONS, () => {
  const helper = (toolCallId: string) => ({ sessionUpdate: 'tool_call', toolCallId, title: 'invoke_subagent' });
  const report = (toolCallId: string) => ({ sessionUpdate: 'tool_call_update', toolCallId, status: 'completed' });
  const errorsOf = (events: KvEvent[]) =>
    events.flatMap((event) => (event.type === 'sub' && event.ev.type === 'error' ? event.ev.message : []));

  /** After a turn that has left two sub-agents at work. The agent goes on when `resume` is opened. */
  async function dispatched(test: TestContext, env: Record<string, string> = {}) {
    const chat = await openAcpChat(test, {}, { env: { KQ_CORVASH_ACP_QUIET_MS: '60000', ...env } });
    const [asked, events, resume] = [[] as FollowSpec[], [] as KvEvent[], gate()];
    // `push` gives the new length, so this says yes to each follow-on, which then waits in
    // `asked`.
    chat.deps.follow = (_sid, spec) => asked.push(spec) > 0;
    chat.deps.notify = (_sid, event) => events.push(event);
    chat.model.reply(acpDoes.update(helper('a'), helper('b')), acpDoes.later(), 'Dispatched');
    // Reports on `a` alone, so `b` stays at work for the tests that need a running sub-agent.
    chat.model.reply({ after: resume, ...acpDoes.update(report('a')) });
    await chat.turn('Work');
    async function follow() {
      const ctl: TurnCtl = {};
      const spec = await until(() => asked.shift());
      // The promise is wrapped in an object, so awaiting `follow()` does not wait for the
      // follow-on's end. Its events join those from `notify` in one list, which makes their order
      // checkable.
      return { ctl, ended: spec.run(ctl, (event) => events.push(event)) };
    }
    return { ...chat, events, resume, follow };
  }

  it('shows what the agent goes on with, and asks about a write that came before the follow-on', async (test) => {
    const chat = await dispatched(test);
    const file = join(chat.root, 'summary.md');
    const used = { sessionUpdate: 'usage_update', used: 1, size: 2 };
    chat.approvals.answers.push('allow');
    chat.model.reply(acpDoes.write(file, 'All found'), { text: 'Summary', ...acpDoes.update(report('b'), used) }, '');
    chat.resume.open();
    await until(() => chat.agent.asked('session/request_permission').length);
    expect([await (await chat.follow()).ended, existsSync(file)]).toEqual([WELL, true]);
    // `bg_tasks` is reduced to its number of tasks: 2 at first, 1 after the report on `a`, 0 after
    // that on `b`.
    const shown = chat.events.map((event) => (event.type === 'bg_tasks' ? event.tasks.length : event.type));
    expect(shown).toEqual([2, 'sub', 1, 'tool_start', 'tool_end', 'delta', 'sub', 0, 'assistant_end', 'done']);
  });

  it.for([
    ['abort', true, ['已中止']],
    ['stopBg', false, ['已停止']],
    ['yield', false, []],
    ['steer', false, []],
  ] as const)('ends a follow-on by %s, and the next turn goes on', async ([how, aborted, errors], test) => {
    const chat = await dispatched(test);
    chat.resume.open();
    const { ctl, ended } = await chat.follow();
    await until(() => chat.events.some(({ type }) => type === 'delta'));
    ctl[how]!('Aside');
    // `b` is the one sub-agent still at work, so an ending that also stops the process gives one
    // error, and one that keeps it gives none.
    expect([await ended, errorsOf(chat.events)]).toEqual([{ aborted, failed: false }, errors]);
    const next = await chat.turn('Go on');
    expect([next.said(), chat.agent.starts().length]).toEqual(['Fine', errors.length + 1]);
    // A kept process still has `b`, which the next turn lists once (1 - 0); a new process has
    // nothing to list (1 - 1).
    expect(next.of('bg_tasks')).toHaveLength(1 - errors.length);
  });

  it.for([false, true])('shows in the next turn what no follow-on took (new process: %s)', async (replaced, test) => {
    const chat = await dispatched(test);
    chat.model.reply(acpDoes.update({ sessionUpdate: 'available_commands_update', availableCommands: [] }), '');
    chat.resume.open();
    // The empty command list is the sign that the idle agent's updates have been heard, though no
    // follow-on was run.
    await until(async () => (await chat.adapter.commands!({ ...chat.deps, ...chat.target() })).length === 0);
    await chat.model.request(5);
    // Another permission level makes the next turn replace the process. `b` is lost with the old
    // one, hence the single error, while the report on `a` must show up either way.
    if (replaced) chat.state.level = 'bypass';
    const next = await chat.turn('Go on');
    expect(next.of('sub')[0]).toMatchObject({ parent: 'a', ev: { running: false } });
    expect(errorsOf(next.events)).toEqual(replaced ? ['已中止'] : []);
  });

  it('stops sub-agents on request, once', async (test) => {
    const chat = await dispatched(test);
    const { sid } = chat.target();
    expect([chat.adapter.stopBg!(sid), chat.adapter.stopBg!(sid)]).toEqual([true, false]);
    expect([errorsOf(chat.events), chat.events.at(-1)]).toEqual([
      ['已停止', '已停止'],
      { type: 'bg_tasks', tasks: [] },
    ]);
    await chat.processesGone();
  });

  it('says so when the sub-agents’ process dies', async (test) => {
    const chat = await dispatched(test);
    process.kill(chat.agent.starts()[0]!.pid, 'SIGKILL');
    await test.expect.poll(() => errorsOf(chat.events), { timeout: 40_000 }).toEqual(['已中止', '已中止']);
  });

  it('keeps the process for its sub-agents beyond the idle time, but not beyond the limit', async (test) => {
    const chat = await dispatched(test, { KQ_CORVASH_ACP_IDLE_MS: '50', KQ_CORVASH_ACP_BG_MS: '1200' });
    const began = Date.now();
    await until(() => chat.events.length);
    // The idle time of 50 ms alone would have ended the process far sooner. The limit of 1200 ms
    // starts to run before `began` is taken, so the check leaves some room.
    expect(Date.now() - began).toBeGreaterThan(1000);
    expect(errorsOf(chat.events)).toEqual(['已停止', '已停止']);
    expect(chat.events.at(-1)).toEqual({ type: 'ext_notify', text: '后台子 agent 运行太久，已停止' });
    await chat.processesGone();
    await chat.turn('No sub-agents now');
    // With no sub-agents the short idle time applies again, and the process goes without a second
    // notice.
    await chat.processesGone();
    expect(chat.events.filter(({ type }) => type === 'ext_notify')).toHaveLength(1);
  });
});
