// The real Claude Code judges; a stand-in does what it can't be made to do.
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { describe, expect, it, vi } from 'vitest';
import { gate, textOf } from '../../../../tests/harness/fake-model.ts';
import { claudeCode, openShellChat, type ShellChat, until } from '../../../../tests/harness/shell-chat.ts';

/**
 * Never exits by itself, and its text doubles as the name by which tests find the process in the
 * chat's process list.
 */
const ENDLESS = 'tail -f /dev/null';
/**
 * What a turn resolves to when nobody aborted it and no error event was sent. A failed background
 * task alone doesn't change it.
 */
const WELL = { aborted: false, failed: false };
/**
 * Polls the folder in which the command runs, so a test decides through go() when it ends. It then
 * exits with 0 unless more is appended, as in "; exit 4".
 */
const AFTER_GO = 'until [ -e go ]; do sleep 0.1; done';

/**
 * Puts all the commands as separate Bash calls into a single model reply, so nine commands give
 * nine tasks before the model speaks again.
 */
const inBackground = (...commands: string[]) => ({
  tools: commands.map((command) => ({
    name: 'Bash',
    args: { command, description: 'Serve', run_in_background: true },
  })),
});
const call = (name: string, args: object) => ({ tools: [{ name, args }] });
const go = ({ root }: ShellChat) => writeFileSync(join(root, 'go'), '');

type Turn = ReturnType<ShellChat['send']>;
/**
 * The end of a task comes as a tool_end of its own, under this name, apart from the end of the
 * Bash call that started it.
 */
const taskCards = (turn: Turn) => turn.of('tool_end').filter(({ name }) => name === 'background_task');
/**
 * One number for each bg_tasks event, in order: [1, 0] means that the task was listed once and
 * removed once, with no event besides.
 */
const listLengths = (turn: Turn) => turn.of('bg_tasks').map(({ tasks }) => tasks.length);

describe.concurrent('background tasks', { timeout: 120_000 }, () => {
  // Cuts the wait before a finished process is killed from 10 seconds to 1.5. The longer sleeps
  // below depend on this: they would expose a turn that counts as finished while a task still
  // runs.
  const options = { level: 'bypass', env: { KQ_CORVASH_KILL_MS: '1500' } } as const;

  it('hold the turn open, and their end brings a further reply', async (test) => {
    const chat = await openShellChat(test, claudeCode, options);
    chat.model.reply(inBackground(`${AFTER_GO}; exit 4`), 'Started.', 'It failed.');
    const turn = chat.send('Serve');
    await until(() => turn.of('assistant_end').length);
    // The first result ended the process's input, since the turn was then only held open by its
    // task. An interjection can no longer be written.
    expect(await turn.ctl.steer!('Meanwhile')).toBe(false);
    await sleep(2000);
    go(chat);

    // Two replies, one turn: the task's exit status 4 marks its card as failed, but the turn
    // itself ends well.
    expect([await turn.ended, turn.said(), listLengths(turn)]).toEqual([WELL, 'Started.It failed.', [1, 0]]);
    expect(taskCards(turn)).toMatchObject([{ isError: true, detail: 'failed', output: expect.stringContaining('4') }]);
    expect([turn.of('assistant_end').length, turn.of('done').length, turn.events.at(-1)]).toEqual([
      2,
      1,
      { type: 'done' },
    ]);
  });

  // Neither start asks for the background. The command outlasts its 6000 ms because the go file is
  // written only after the first reply has ended, which needs the command to have been moved
  // aside.
  it.for([
    ['a command past its time limit', call('Bash', { command: AFTER_GO, timeout: 6000 })],
    [
      'a workflow',
      call('Workflow', { script: "export const meta = { name: 'w', description: 'd' }\nawait agent('Wait')" }),
    ],
  ] as const)('include %s', async ([, start], test) => {
    const chat = await openShellChat(test, claudeCode, options);
    const agent = gate();
    chat.model.reply(start);
    // Only the main conversation is offered the Workflow tool, so a request without it comes from
    // the workflow's agent and waits at the gate. Both cases release both the file and the gate;
    // the one not in use has no effect.
    chat.model.always(({ tools }) => (tools.includes('Workflow') ? 'Said.' : { after: agent, text: 'Waited' }));
    const turn = chat.send('Work', { cfg: { ultra: true } });
    await until(() => turn.of('assistant_end').length);
    await sleep(2000);
    go(chat);
    agent.open();
    expect([await turn.ended, turn.said(), listLengths(turn)]).toEqual([WELL, 'Said.Said.', [1, 0]]);
    expect(taskCards(turn)).toMatchObject([{ isError: false }]);
  });

  it('bring a whole further reply also when they end during the last one', async (test) => {
    const chat = await openShellChat(test, claudeCode, options);
    const [first, second] = [gate(), gate()];
    // The first gate keeps the reply open while the task ends; the second keeps the further reply
    // open for longer than the kill delay.
    chat.model.reply(inBackground(AFTER_GO), { text: ['Started', first, '.'] }, { text: ['Slow', second, 'ly.'] });
    const turn = chat.send('Serve');
    await until(turn.said);
    // Background tasks can be stopped separately only while the turn is held by them. Here the
    // model is still replying, so the call must refuse and leave the task running.
    expect(turn.ctl.stopBg!()).toBe(false);
    go(chat);
    await until(() => taskCards(turn).length);
    first.open();
    await until(() => turn.said().includes('Slow'));
    // 2500 ms exceeds the 1500 ms kill delay. If the turn counted as finished after "Started.",
    // the process would die here and "ly." would be missing.
    await sleep(2500);
    second.open();
    expect([await turn.ended, turn.said()]).toEqual([WELL, 'Started.Slowly.']);
    expect(taskCards(turn)).toMatchObject([{ isError: false }]);
  });

  // The button stops once and then answers false, because the turn is already ending; the result
  // isn't aborted. Stop does set aborted. Each leaves its own wording on the task's card.
  it.for([
    [
      'the button',
      (turn: Turn) => expect([turn.ctl.stopBg!(), turn.ctl.stopBg!()]).toEqual([true, false]),
      false,
      '已停止',
    ],
    ['Stop', (turn: Turn) => turn.ctl.abort!(), true, '已中止'],
  ] as const)('end by %s, and leave no process', async ([, stop, aborted, detail], test) => {
    const chat = await openShellChat(test, claudeCode, options);
    // Ignored signals stay ignored in the programs a shell starts, so tail survives INT and TERM
    // too, and only a forced kill removes it.
    chat.model.reply(inBackground(`trap '' INT TERM; ${ENDLESS}`), 'Started.');
    const turn = chat.send('Serve');
    // Once tail runs, the trap before it has been set; stopping sooner could end the command by an
    // ordinary signal and prove nothing.
    await chat.started(ENDLESS);
    await until(() => turn.of('assistant_end').length);
    stop(turn);
    expect([await turn.ended, listLengths(turn)]).toEqual([{ aborted, failed: false }, [1, 0]]);
    expect(taskCards(turn)).toMatchObject([{ isError: true, detail }]);
    await chat.processesGone();
  });

  // One task breaks the time limit, shortened to a second; nine break the limit of eight while the
  // usual half hour still applies.
  it.for([
    [1, { KQ_CORVASH_BG_MS: '1000' }, '后台任务超过时长上限，已停止'],
    [9, {}, '后台任务太多，已停止'],
  ] as const)('are stopped at a limit (%i, %j)', async ([count, env, text], test) => {
    const chat = await openShellChat(test, claudeCode, { level: 'bypass', env });
    chat.model.reply(inBackground(...Array<string>(count).fill(ENDLESS)), 'Started.');
    const turn = await chat.turn('Serve');
    // A limit shows a notice and not an error, so the turn counts as neither failed nor aborted.
    expect([turn.result, turn.of('ext_notify'), listLengths(turn).at(-1)]).toMatchObject([WELL, [{ text }], 0]);
    // A turn stopped while held already has its reply's end and gets no second one; a turn stopped
    // in mid-reply gets a single end, marked as aborted.
    expect(turn.of('assistant_end')).toHaveLength(1);
    await chat.processesGone();
  });

  it('do not include a daemon that a finished command has left', async (test) => {
    const chat = await openShellChat(test, claudeCode, options);
    // setsid gives the daemon a session of its own, and the command itself ends after a second, so
    // no task remains to hold the turn open.
    chat.model.reply(claudeCode.run(`setsid ${ENDLESS} >/dev/null 2>&1 & sleep 1`), 'Started.');
    await chat.turn('Serve');
    expect((await chat.processes()).map(({ command }) => command)).toContain(ENDLESS);
  });
});

describe.concurrent('a turn', { timeout: 120_000 }, () => {
  it('leaves nothing of a command at whose very start the shell is killed', async (test) => {
    const chat = await openShellChat(test, claudeCode, { level: 'bypass' });
    // The command kills its own parent, then goes on endlessly. Nobody is left to report or end
    // it, so the cleanup must find it without the parent's help.
    chat.model.reply(claudeCode.run(`kill -9 $PPID; ${ENDLESS}`));
    expect((await chat.turn('Run')).result.failed).toBe(true);
    expect(await chat.processes()).toEqual([]);
  });

  // The last column counts the model requests made before the checkpoint opens. With 1, the
  // process starts and the checkpoint is awaited at the first tool call. With 0, something could
  // run without asking, so even the process must wait. The paths are relative to home/.claude:
  // '../../.mcp.json' lands beside home, where the search through the project's parent folders
  // finds it.
  it.for([
    ['Hello', 'settings.json', '{}', 1],
    ['/hello', 'settings.json', '{}', 0],
    ['Hello', 'settings.json', '{"hooks":{"UserPromptSubmit":[{"hooks":[{"type":"command","command":"true"}]}]}}', 0],
    ['Hello', 'settings.json', '{"hooks":{"Stop":[{"hooks":[{"type":"command","command":"true"}]}]}}', 0],
    ['Hello', 'settings.json', '{"agent":"a"}', 0],
    ['Hello', 'plugins/installed_plugins.json', '{"version":2,"plugins":{"a@b":[]}}', 0],
    ['Hello', 'skills/a/.claude-plugin/plugin.json', '{"name":"a"}', 0],
    ['Hello', '../.claude.json', '{"mcpServers":{"near":{"command":"cat"}}}', 0],
    ['Hello', '../../.mcp.json', '{"mcpServers":{"near":{"command":"cat"}}}', 0],
  ] as const)(
    'runs nothing before the checkpoint is taken: %s, with %s of %s',
    async ([text, path, content, asked], test) => {
      const files = { 'home/.claude/commands/hello.md': 'Say hello', [join('home/.claude', path)]: content };
      const chat = await openShellChat(test, claudeCode, { files, level: 'bypass' });
      const checkpoint = gate();
      chat.model.reply(claudeCode.run('touch made'), 'Done');
      const turn = chat.send(text, { checkpoint: () => checkpoint });
      // With nothing started there is no event to wait for, so that case can only give an early
      // start time to show itself.
      await (asked ? until(() => turn.of('tool_start').length) : sleep(1000));
      await sleep(1000);
      expect([chat.model.requests.length, (await chat.processes()).length > 0]).toEqual([asked, asked > 0]);
      expect(readdirSync(chat.root)).toEqual([]);
      checkpoint.open();
      expect([await turn.ended, turn.said(), readdirSync(chat.root)]).toEqual([WELL, 'Done', ['made']]);
    },
  );

  it('runs no command that an interjection names before the checkpoint is taken', async (test) => {
    // The line after the exclamation mark is run while the command file is expanded into a prompt,
    // without a tool call that a hook could hold back.
    const command = '---\nallowed-tools: Bash(touch:*)\n---\n!`touch made`';
    const chat = await openShellChat(test, claudeCode, { files: { 'home/.claude/commands/make.md': command } });
    const [checkpoint, first] = [gate(), gate()];
    chat.model.reply({ text: ['Hi', first] }, 'Made');
    const turn = chat.send('Hello', { checkpoint: () => checkpoint });
    await until(turn.said);
    const steered = turn.ctl.steer!('/make');
    await sleep(500);
    // Ends the only reply while the interjection still waits for the checkpoint. When that opens,
    // the turn no longer takes input, hence the false below.
    first.open();
    await sleep(3000);
    expect(readdirSync(chat.root)).toEqual([]);
    checkpoint.open();
    await turn.ended;
    expect(await steered).toBe(false);
  });

  it('fails with the reason when a hook of the user’s blocks its message', async (test) => {
    // Exit status 2 is how a hook blocks the message, and what it wrote to stderr is the reason,
    // which must reach the error event.
    const hooks = { UserPromptSubmit: [{ hooks: [{ type: 'command', command: 'echo Not now >&2; exit 2' }] }] };
    const files = { 'home/.claude/settings.json': JSON.stringify({ hooks }) };
    const turn = await (await openShellChat(test, claudeCode, { files })).turn('Hello');
    expect([turn.result.failed, turn.of('error')]).toMatchObject([
      true,
      [{ message: expect.stringContaining('Not now') }],
    ]);
  });

  it('makes no working copy for a subagent at the level plan', async (test) => {
    const chat = await openShellChat(test, claudeCode, { level: 'plan' });
    chat.model.reply(call('Agent', { description: 'Look', prompt: 'Look', isolation: 'worktree' }), 'Refused');
    const turn = await chat.turn('Delegate');
    expect(turn.of('tool_end')).toMatchObject([{ isError: true, output: expect.stringContaining('只读') }]);
  });

  it.for([false, true])('shows a subagent under its card, and checks its calls (background: %s)', async (bg, test) => {
    const chat = await openShellChat(test, claudeCode);
    const agent = { description: 'Look', prompt: 'SUBTASK', subagent_type: 'general-purpose', run_in_background: bg };
    const [main, sub] = [[call('Agent', agent)], [claudeCode.run('touch ran'), '终稿']];
    // Both conversations ask the same fake model, so they are told apart by their first user
    // message. The main one also contains SUBTASK, but only in the assistant's call. Once a list
    // is used up, further requests get "Noted.", however many there are.
    chat.model.always(({ body }) => {
      const isSub = textOf(body.messages.find(({ role }) => role === 'user')!).includes('SUBTASK');
      return (isSub ? sub : main).shift() ?? 'Noted.';
    });
    chat.approvals.answers.push('deny');
    const turn = await chat.turn('Delegate');

    expect(chat.approvals.shown).toMatchObject([{ title: '运行命令（general-purpose）' }]);
    const [card] = turn.of('tool_start');
    // The subagent's own bash call must not appear as a second card at the top level; it arrives
    // only inside sub events that carry the parent's id.
    expect([turn.result, turn.of('tool_start').length, card!.name]).toEqual([WELL, 1, 'task']);
    expect(turn.of('sub')).toMatchObject(
      [
        { type: 'state', running: true, kind: 'general-purpose', ...(bg && { bg }) },
        { type: 'tool_start', name: 'bash' },
        { type: 'tool_end', isError: true },
        { type: 'delta', text: '终稿' },
        { type: 'state', running: false },
      ].map((ev) => ({ parent: card!.id, ev })),
    );
    expect(turn.said()).not.toContain('终稿');
  });

  it('takes interjections after the text that is being written, in their order', async (test) => {
    const chat = await openShellChat(test, claudeCode);
    const rest = gate();
    chat.model.reply({ text: ['Old ', rest, 'answer.'] });
    // Slower than we wait for an echo.
    chat.model.always(() => ({ after: sleep(5000), text: 'New.' }));
    const turn = chat.send('Talk');
    await until(turn.said);
    const lost = vi.fn();
    // Writes the interjection into the event list at the moment it is taken, so said() shows its
    // place among the model's words.
    const steer = (text: string) => turn.ctl.steer!(text, [], () => turn.events.push({ type: 'delta', text }), lost);
    expect(await Promise.all([steer('<one>'), steer('<two>')])).toEqual(['pending', 'pending']);
    // About eight million characters of picture are refused at once, without disturbing the two
    // interjections already pending.
    expect(await turn.ctl.steer!('With a large picture', [{ data: 'A'.repeat(2 ** 23), mimeType: 'image/png' }])).toBe(
      false,
    );
    rest.open();
    expect([await turn.ended, lost.mock.calls]).toEqual([WELL, []]);
    // The two may be taken together or with a reply between them, so the middle "New." is
    // optional; their order is not.
    expect(turn.said()).toMatch(/^Old answer\.<one>(New\.)?<two>New\.$/);
  });

  it('keeps the to-do list from turn to turn', async (test) => {
    const chat = await openShellChat(test, claudeCode, { env: { CLAUDE_CODE_ENABLE_TODO_TOOLS: '1' } });
    const create = (subject: string) =>
      call('TaskCreate', { subject, description: subject, activeForm: `正在${subject}` });
    chat.model.reply(
      call('ToolSearch', { query: 'select:TaskCreate,TaskUpdate,TaskList' }),
      create('写'),
      create('发'),
      'Listed.',
    );
    await chat.turn('Plan');
    // This runs in a new process, so the tasks created in the first turn must have outlived it.
    chat.model.reply(call('TaskUpdate', { taskId: '1', status: 'in_progress' }), call('TaskList', {}), 'Begun.');
    const turn = await chat.turn('Begin');
    const todos = [
      { content: '正在写', status: 'in_progress' },
      { content: '发', status: 'pending' },
    ];
    // The update and the listing each show the whole list. A task in progress appears under its
    // activeForm, a pending one under its subject.
    expect(turn.of('tool_start')).toMatchObject(Array(2).fill({ name: 'todo_write', args: { todos } }));
  });

  it('passes on the model, the effort and a picture, shows thinking, and compacts', async (test) => {
    const chat = await openShellChat(test, claudeCode);
    const data = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
    // The context in use is expected as 700 + 300 = 1000: cached input counts, the 9 output tokens
    // don't.
    chat.model.reply({ thinking: ['Hm', 'm'], text: 'A dot.', usage: { input: 700, cached: 300, output: 9 } });
    const cfg = { model: 'sonnet', effort: 'low', fallback: 'haiku', style: 'Learning' };
    const turn = await chat.turn('See', { cfg, images: [{ data, mimeType: 'image/png' }] });
    const { body, system } = chat.model.requests[0]!;
    expect(body).toMatchObject({ model: expect.stringContaining('sonnet'), output_config: { effort: 'low' } });
    expect(system + JSON.stringify(body.messages)).toMatch(/Learning/);
    expect(JSON.stringify(body.messages)).toContain('data:image/');
    expect(turn.events).toMatchObject([
      { type: 'harness_model', model: body.model },
      { type: 'harness_session' },
      { type: 'thinking' },
      ...[{ text: 'Hm' }, { text: 'm' }, { type: 'delta', text: 'A dot.' }],
      { type: 'harness_ctx', used: 1000, window: expect.any(Number) },
      { type: 'harness_head', session: chat.state.session },
      { type: 'assistant_end', usage: { input: 700, cacheRead: 300, output: 9, cost: 0 } },
      { type: 'done' },
    ]);

    chat.model.always('<summary>A dot was seen.</summary>');
    const compaction = await chat.turn('/compact');
    expect(compaction.of('tool_end')).toMatchObject([{ name: 'compact_context', isError: false }]);
    // Compacting keeps the session but clears the head.
    expect(compaction.of('harness_head')).toMatchObject([{ session: chat.state.session, head: '', compact: true }]);
  });

  it('takes no switch from a chat file for a session', async (test) => {
    const chat = await openShellChat(test, claudeCode);
    // A session id ends up among the launch arguments, where one with leading dashes could be read
    // as a switch. It is treated as a session that can't be found.
    const turn = await chat.turn('Hello', { session: '--version' });
    expect(turn.of('error')).toMatchObject([{ message: '找不到这段会话，已开始新的' }]);
  });
});

describe.concurrent('a shell that misbehaves', () => {
  // The JSON stands between single quotes in a shell script, so no text in it may contain an
  // apostrophe.
  const say = (line: object) => `echo '${JSON.stringify(line)}'`;
  const INIT = say({ type: 'system', subtype: 'init', session_id: 's1' });
  const RESULT = say({ type: 'result', subtype: 'success' });
  const FAILURE = say({ type: 'result', is_error: true, result: 'service unavailable' });
  // One process moves into a session of its own and another keeps the script from exiting; both
  // must be gone at the end.
  const LINGER = `setsid ${ENDLESS} & ${ENDLESS}`;

  // The silent case ends without an error, as giving up on the echo finishes the turn. In the
  // crash, printf pads 7 to 400 digits, which must come out as three asterisks, while the noise on
  // stdout is left out. The last case dies after a second init, when a further reply has begun.
  it.for([
    ['never echoes', `${RESULT}; ${LINGER}`, []],
    ['fails before its echo, and does not exit', `${FAILURE}; ${LINGER}`, ['service unavailable']],
    ['crashes', `echo noise; printf 'TOKEN=%0400d end' 7 >&2; exit 1`, ['Claude Code 意外退出了\nTOKEN=*** end']],
    [
      'crashes in a further reply',
      `${say({ type: 'system', subtype: 'task_started', task_id: 't', is_backgrounded: true })}; ${RESULT}; ${INIT}`,
      ['Claude Code 意外退出了'],
    ],
  ] as const)('%s: the interjection comes back, and nothing is left', async ([, script, errors], test) => {
    const chat = await openShellChat(test, claudeCode, {
      env: { KQ_CORVASH_ECHO_MS: '300', KQ_CORVASH_KILL_MS: '300' },
    });
    const path = join(chat.home, 'shell');
    // Reads the message and the interjection before it misbehaves, so the interjection has surely
    // been written but is never echoed.
    writeFileSync(path, `#!/bin/sh\nread first; read second; ${INIT}; ${script}`, { mode: 0o755 });
    const turn = chat.send('Work', { info: { ...claudeCode.info, path } });
    const [injected, lost] = [vi.fn(), vi.fn()];
    expect(await turn.ctl.steer!('Aside', [], injected, lost)).toBe('pending');

    expect(await turn.ended).toEqual({ aborted: false, failed: errors.length > 0 });
    expect(turn.of('error').map(({ message }) => message)).toEqual(errors);
    // An interjection without an echo must be handed back exactly once and never reported as
    // taken, or its text would be lost or sent twice.
    expect([injected.mock.calls.length, lost.mock.calls.length, turn.of('done').length]).toEqual([0, 1, 1]);
    await chat.processesGone();
  });
});
