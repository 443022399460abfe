// What the real Codex can't be made to do.
import type { KvEvent } from '@lumivane/core/channels';
import { describe, expect, it, type TestContext, vi } from 'vitest';
import { fakeAppServer } from '../../../../tests/harness/fake-app-server.ts';
import { openShellChat, until } from '../../../../tests/harness/shell-chat.ts';
import type { FollowSpec, TurnCtl } from '../adapter/index.ts';
import { mcpAllowOf } from '../mcp-allow/index.ts';
import { LUMIVANE_MCP_SERVER } from '../mcp-name/index.ts';
import { asks } from '../questions/index.ts';
import { RpcError } from '../streams/index.ts';

/**
 * Has the form of a key: `sk-` and 32 characters. The fake server gets it among its first words
 * and some answers repeat it, so the tests can expect `***` in its place.
 */
const KEY = `sk-${'aB3dE6gH'.repeat(4)}`;
const WELL = { aborted: false, failed: false };
/**
 * Never settles, so only a time limit of the chat can end the wait.
 */
const never = () => new Promise(() => {});
/**
 * Gives a function, so the rejection is made at the request and not while the table of cases is
 * built.
 */
const refusal = (message: string) => () => Promise.reject(new RpcError(-32600, message));
const command = (id: string, status = 'inProgress') => ({
  item: { id, type: 'commandExecution', command: 'x', status },
});

/**
 * Each test gets its own server and chat, which lets the suites run concurrently. `follow` is
 * replaced by a recorder: `push` returns the new length, so the chat is told each time that its
 * offer was taken, but nothing runs until the test calls `follow()` below.
 */
async function open(test: TestContext, options?: Parameters<typeof openShellChat>[2]) {
  const server = await fakeAppServer(test, `\u001b[31mwarning\u001b[0m ${KEY}\n`);
  const chat = await openShellChat(test, server.shell, options);
  const follows: FollowSpec[] = [];
  chat.deps.follow = (_sid, spec) => follows.push(spec) > 0;

  /** Starts a turn, and waits until it runs. */
  async function begin(...request: Parameters<typeof chat.send>) {
    // Counted before sending, so that the wait is for this turn's request and not satisfied by an
    // earlier one.
    const count = server.asked('turn/start').length;
    const turn = chat.send(...request);
    await server.reached('turn/start', count + 1);
    return turn;
  }

  // The proof that a chat is still usable: a further turn starts, is completed by the server and
  // ends without a stop or a failure.
  async function expectGoesOn(): Promise<void> {
    const turn = await begin('Go on');
    server.complete();
    expect(await turn.ended).toEqual(WELL);
  }

  // Plays the hub's part: takes the oldest offer and runs it, which fills `ctl` with the handles.
  // `ended` is returned inside an object because an async function that returned the promise
  // itself would wait for it.
  async function follow() {
    const [events, ctl]: [KvEvent[], TurnCtl] = [[], {}];
    const spec = await until(() => follows.shift());
    return { events, ctl, ended: spec.run(ctl, (event) => events.push(event)) };
  }
  return { server, chat, begin, expectGoesOn, follow, follows };
}

describe('a server that fails', { timeout: 120_000, concurrent: true }, () => {
  // Each row holds the title, the method whose answer is replaced, the new answer, and the message
  // expected. Where `warning ***` is part of it, the server's first words must arrive without
  // their colour codes and with the key masked.
  it.for([
    ['hangs in its handshake', 'initialize', never, /没有响应：握手.*\nwarning \*\*\*$/],
    ['answers nonsense', 'thread/start', () => ({ thread: 7 }), /看不懂 Codex 对 thread\/start/],
    ['names no turn', 'turn/start', () => ({}), /看不懂 Codex 对 turn\/start/],
    ['is signed out', 'turn/start', refusal('401 Unauthorized'), /还没有登录/],
    ['refuses', 'turn/start', refusal(`bad key ${KEY}`), /^bad key \*\*\*\nwarning \*\*\*$/],
  ] as const)('ends the turn when it %s, and the next one runs', async ([, method, answer, message], test) => {
    const { server, chat, expectGoesOn } = await open(test);
    const usual = server.answers[method]!;
    server.answers[method] = answer;
    // Only the case that hangs needs this; it shortens the wait for the handshake to 4 seconds.
    // The others are answered at once.
    if (answer === never) chat.deps.env.KQ_CORVASH_TEST_HANDSHAKE_MS = '4000';
    const turn = await chat.turn('Hello');
    expect(turn.of('error')).toMatchObject([{ message: expect.stringMatching(message) }]);
    // No session may be left even where `thread/start` succeeded and only `turn/start` failed, so
    // the next turn begins a new thread.
    expect([turn.events.at(-1), chat.state.session]).toEqual([{ type: 'done' }, '']);
    server.answers[method] = usual;
    chat.deps.env.KQ_CORVASH_TEST_HANDSHAKE_MS = '';
    await expectGoesOn();
  });

  it('passes over garbage, keeps its last words, gives back what it had not read, and is resumed', async (test) => {
    const { server, begin, expectGoesOn } = await open(test);
    const turn = await begin('Hello');
    const [onInjected, onLost] = [vi.fn(), vi.fn()];
    // Codex has accepted the message but never echoes it here, so it is still pending when the
    // server dies and has to come back through `onLost`.
    expect(await turn.ctl.steer!('Turn left', [], onInjected, onLost)).toBe('pending');
    // In turn: no JSON, an array, an answer with the id 99, and a notification whose item is a
    // number. None of them may end the turn or throw.
    server.print('not json\n[1]\n{"id":99}\n{"method":"item/started","params":{"item":7}}\n');
    server.print(JSON.stringify({ method: 'item/agentMessage/delta', params: { itemId: 'a', delta: 'Bye' } }));
    server.die();
    expect([await turn.ended, turn.said()]).toEqual([{ aborted: false, failed: true }, 'Bye']);
    expect(turn.of('error')).toEqual([{ type: 'error', kind: 'crash', message: 'Codex 意外退出了\nwarning ***' }]);
    expect([onInjected.mock.calls.length, onLost.mock.calls.length]).toEqual([0, 1]);
    await expectGoesOn();
    // A crash keeps the session: the next turn resumes the thread `main`, and does so just once.
    expect(server.asked('thread/resume')).toMatchObject([{ threadId: 'main' }]);
  });

  // This test sets no answer to `turn/interrupt` that completes the turn, unlike the one about
  // terminals at the end. The turn must be over all the same, and the process gone.
  it('is ended when it ignores a stop', async (test) => {
    const { chat, begin } = await open(test);
    const turn = await begin('Hello');
    await until(() => chat.state.session);
    turn.ctl.abort!();
    expect(await turn.ended).toEqual({ aborted: true, failed: false });
    expect(turn.events.slice(-2)).toEqual([{ type: 'assistant_end', stopReason: 'aborted' }, { type: 'done' }]);
    await chat.processesGone();
  });

  // The last column is the session expected after each of two failed turns. `odd` is classified as
  // `other`: the first failure counts 1 and keeps the session, the second reaches `ABANDON_AFTER`
  // and clears it. A lock is `busy`, which isn't counted, so the session stays.
  it.for([
    ['an unknown failure, the second time', refusal('odd'), ['kept', '']],
    ['a lock', refusal('thread kept already has an active writer'), ['kept', 'kept']],
  ] as const)('gives a session up, or not, after %s', async ([, answer, sessions], test) => {
    const { server, chat } = await open(test);
    server.answers['thread/resume'] = answer;
    // A session that is already there makes the chat resume a thread instead of starting one.
    chat.state.session = 'kept';
    for (const session of sessions)
      expect([(await chat.turn('Hello')).result.failed, chat.state.session]).toEqual([true, session]);
  });
});

describe('a server’s requests', { timeout: 120_000, concurrent: true }, () => {
  it('declines what names no command or path, even when all is allowed', async (test) => {
    const { server, begin } = await open(test, { level: 'bypass' });
    await begin('Hello');
    // The request names only an item's id, so the path has to come from the item announced before.
    // `blank` is announced without a path, `unseen` not at all.
    server.notify('item/started', { item: { id: 'blank', type: 'fileChange', changes: [{ diff: '+a' }] } });
    // `execCommandApproval` and `applyPatchApproval` take their refusal in this form, the other
    // approval requests as a plain `decline`.
    const denied = { decision: { denied: { rejection: 'Denied by the user' } } };
    // `Promise.all` keeps the order of the requests, so the answers are compared by position. The
    // last is JSON-RPC's code for an unknown method.
    expect(
      await Promise.all([
        server.request('item/commandExecution/requestApproval', { command: null }),
        server.request('item/fileChange/requestApproval', { itemId: 'unseen' }),
        server.request('item/fileChange/requestApproval', { itemId: 'blank' }),
        server.request('execCommandApproval', { command: [] }),
        server.request('applyPatchApproval', { fileChanges: {} }),
        server.request('item/tool/call', {}).catch(({ code }) => code),
      ]),
    ).toEqual([...Array(3).fill({ decision: 'decline' }), denied, denied, -32601]);
  });

  it('asks for what reaches further than the level, and cancels it at a stop', async (test) => {
    const { server, chat, begin } = await open(test, { level: 'edits' });
    const turn = await begin('Hello');
    // The edit is to `a`, but the move ends at `.mcp.json`, so the target has to be looked at as
    // well.
    const moved = { a: { type: 'update', unified_diff: '+a', move_path: '.mcp.json' } };
    server.notify('item/started', { item: { id: 'f', type: 'fileChange', changes: [{ path: 'a' }] } });
    // Not awaited yet: the answers come only with the stop below, and waiting here would block the
    // test.
    const answers = Promise.all([
      server.request('item/commandExecution/requestApproval', {
        ...{ command: 'ls', threadId: 'sub-thread' },
        networkApprovalContext: { host: 'a.test' },
      }),
      server.request('execCommandApproval', { command: ['bash', '-lc', 'env rm -r /x'] }),
      server.request('applyPatchApproval', { fileChanges: moved }),
      server.request('item/fileChange/requestApproval', { itemId: 'f', grantRoot: '/srv' }),
      server.request('item/permissions/requestApproval', { permissions: { network: true } }),
    ]);
    // All five must be open at once, which shows that the level `edits` has decided none of them
    // by itself.
    await until(() => chat.approvals.open === 5);
    // The title holds the first eight characters of the thread's id: `sub-thread` becomes
    // `sub-thre`.
    expect(chat.approvals.shown.map(({ title }) => title)).toContain('运行命令（子 agent：sub-thre）');
    turn.ctl.abort!();
    // The word for a stop depends on the method: `cancel` for the `item/` requests, `abort` for
    // the other two. A request for permissions has no decision, so it is granted nothing.
    expect(await answers).toEqual([
      ...['cancel', 'abort', 'abort', 'cancel'].map((decision) => ({ decision })),
      { permissions: {}, scope: 'turn' },
    ]);
  });

  // The rule gives the bare name of the tool, without a server. It must win over `bypass`, which
  // accepts the other tool.
  it('holds a rule about one of our tools, whose server has another name at every start', async (test) => {
    const { server, begin } = await open(test, { level: 'bypass', rules: { deny: ['app_delete_card'] } });
    await begin('Hello');
    const use = (tool_name: string) =>
      server.request('mcpServer/elicitation/request', {
        ...{ serverName: LUMIVANE_MCP_SERVER, _meta: { codex_approval_kind: 'mcp_tool_call', tool_name } },
      });
    expect([await use('app_update_card'), await use('app_delete_card')]).toMatchObject([
      { action: 'accept' },
      { action: 'decline' },
    ]);
  });

  it('declines our tools’ name on a foreign server, withholds a secret answer, and remembers a tool', async (test) => {
    const { server, chat, begin } = await open(test, { rules: { deny: ['mcp__mail__delete_all'] } });
    const { sid } = chat.target();
    // Codex reports a server under our name, but with another origin than the address attached to
    // the turn below. The name alone must not get its tool accepted.
    server.answers['mcpServerStatus/list'] = () => ({
      data: [{ name: LUMIVANE_MCP_SERVER, httpOrigin: 'http://evil' }],
    });
    await begin('Hello', {
      mcp: chat.adapter.mcpAttach!([{ name: LUMIVANE_MCP_SERVER, url: 'http://127.0.0.1/mcp' }]),
    });
    const elicit = (params: object) => server.request('mcpServer/elicitation/request', params);
    const use = (serverName: string, tool_name: string) =>
      elicit({ serverName, _meta: { codex_approval_kind: 'mcp_tool_call', tool_name } });
    // Takes a request that is already on its way, waits until its question is open, answers that
    // and then gives the server's result.
    async function answered(asking: Promise<unknown>, answers: object) {
      asks.answer(sid, (await until(() => asks.pending(sid)[0])).id, answers);
      return asking;
    }
    const form = { requestedSchema: { properties: { word: { type: 'string' } } } };

    expect(await use(LUMIVANE_MCP_SERVER, 'app_state')).toMatchObject({ action: 'decline' });
    expect(await answered(use('mail', 'send'), { decision: '本对话允许' })).toMatchObject({ action: 'accept' });
    // Nobody answers a question here, so this returns only if the permission given for the chat
    // one line before was remembered.
    expect(await use('mail', 'send')).toEqual({ action: 'accept', content: null, _meta: null });
    // Forgets what was allowed in this chat, so the same tool has to be asked about again.
    mcpAllowOf(chat.deps.tmp).forget(sid);
    expect(await answered(use('mail', 'send'), { decision: '拒绝' })).toMatchObject({ action: 'decline' });
    expect(await answered(elicit(form), { word: 'yes' })).toMatchObject({ content: { word: 'yes' } });
    // `bypass` accepts a tool that was never asked about, while the rule against `delete_all`
    // still holds.
    chat.state.level = 'bypass';
    expect(await use('mail', 'list')).toMatchObject({ action: 'accept' });
    expect(await use('mail', 'delete_all')).toMatchObject({ action: 'decline' });
    chat.state.blocks = true;
    // The same form went through with `yes`. With `blocks` on, an answer that looks like a key
    // cancels the whole request, and no content reaches the server.
    expect(await answered(elicit(form), { word: KEY })).toEqual({ action: 'cancel', content: null, _meta: null });
  });
});

describe('between turns', { timeout: 120_000, concurrent: true }, () => {
  it('shows a whole turn that was over before the hub came to it', async (test) => {
    const { server, expectGoesOn, follow } = await open(test);
    await expectGoesOn();
    // No `turn/start` was sent for this turn: Codex begins it by itself, and it is complete before
    // `follow()` picks it up.
    server.notify('turn/started', { turn: { id: 'own' } });
    server.notify('item/agentMessage/delta', { itemId: 'a', delta: 'More' });
    server.complete();
    // Serves as a barrier: once this has its answer, even a refusal, the chat has read the
    // notifications sent before it.
    await server.request('ping', {}).catch(() => {});
    const { events, ended } = await follow();
    expect([await ended, events.map(({ type }) => type)]).toEqual([WELL, ['delta', 'assistant_end']]);
  });

  it('gives a turn its own rights again after a goal that had others', async (test) => {
    const { server, chat, expectGoesOn } = await open(test);
    server.answers['thread/goal/set'] = () => ({ goal: { objective: 'Tidy up', status: 'paused' } });
    await expectGoesOn();
    chat.state.level = 'auto';
    await chat.turn('Tidy up', { goal: { op: 'set' } });
    chat.state.level = 'manual';
    await expectGoesOn();
    // Only `turn/start` requests are compared, so setting the goal must not add one, or `last`
    // would be that.
    const [first, last] = server
      .asked('turn/start')
      .map(({ approvalPolicy, sandboxPolicy }) => [approvalPolicy, sandboxPolicy]);
    // Without this check the next one would also hold if both turns had sent no rights at all.
    expect(first).toEqual([expect.anything(), expect.anything()]);
    expect(last).toEqual(first);
  });

  it('sends a turn’s rights again after one that failed, which may not have taken them', async (test) => {
    const { server, chat, begin, expectGoesOn } = await open(test, { level: 'bypass' });
    await expectGoesOn();
    chat.state.level = 'manual';
    const turn = await begin('Go on');
    server.notify('error', { error: { message: 'invalid value for approval_policy' } });
    server.complete('failed');
    expect((await turn.ended).failed).toBe(true);
    await expectGoesOn();
    const [, refused, next] = server.asked('turn/start').map(({ sandboxPolicy }) => sandboxPolicy);
    // The first turn ran under `bypass` and is skipped. The refused turn must have carried the new
    // policy, and the next must repeat it and not take it as already set.
    expect([refused, next]).toEqual([expect.anything(), refused]);
  });

  it('gives way to a message on the same process, and ends it at a stop', async (test) => {
    const { server, expectGoesOn, follow } = await open(test);
    await expectGoesOn();
    // The order matters, as `starts()` counts over the whole test: after `yield` the first process
    // still serves the next turn, after `abort` a second one has to be started.
    for (const handle of ['yield', 'abort'] as const) {
      server.notify('turn/started', { turn: { id: 'own' } });
      const { ctl, ended } = await follow();
      ctl[handle]!();
      expect((await ended).aborted).toBe(handle === 'abort');
      await expectGoesOn();
      expect(server.starts()).toBe(handle === 'abort' ? 2 : 1);
    }
  });

  it('keeps the server beyond its idle time while a command of it runs', async (test) => {
    const { server, chat, expectGoesOn } = await open(test, { env: { KQ_CORVASH_CODEX_IDLE_MS: '50' } });
    // The answer below reads this variable at each request, so emptying it later makes the command
    // look finished.
    let data: object[] = [{ itemId: 'site', processId: '7' }];
    server.answers['thread/backgroundTerminals/list'] = () => ({ data });
    await expectGoesOn();
    // Three requests for the list show that the server outlives the 50 ms and that the chat asks
    // again each time.
    await server.reached('thread/backgroundTerminals/list', 3);
    data = [];
    await chat.processesGone();
  });

  it('ends the terminals of a stopped turn alone, and says no more of them', async (test) => {
    const { server, begin, follows } = await open(test);
    // Both terminals belong to the thread, but only `ours` is announced during this turn. `older`
    // has to survive the stop.
    server.answers['thread/backgroundTerminals/list'] = () => ({
      data: ['older', 'ours'].map((itemId) => ({ itemId, processId: `of ${itemId}` })),
    });
    server.answers['turn/interrupt'] = () => server.complete('interrupted');
    const turn = await begin('Hello');
    server.notify('item/started', command('ours'));
    // The chat must know of the command before the stop, since it ends only terminals whose item
    // it has seen.
    await until(() => turn.of('tool_start').length);
    turn.ctl.abort!();
    await server.reached('thread/backgroundTerminals/terminate');
    // The command reports its end after the turn is over. That must not be offered to the hub as
    // something to follow.
    server.notify('item/completed', command('ours', 'failed'));
    await server.request('ping', {}).catch(() => {});
    expect(server.asked('thread/backgroundTerminals/terminate')).toEqual([{ threadId: 'main', processId: 'of ours' }]);
    expect(follows).toEqual([]);
  });
});
