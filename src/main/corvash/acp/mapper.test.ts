/*
 * Feeds hand-made updates to the mapper and compares the events that come out; no process is
 * started. The small builders below make the updates, and `mapping` adds `all`, which runs several
 * through `feed` in order. Each test takes a fresh mapper, because cards, refusals and sub-agents
 * are remembered from one update to the next. The table of tool calls tests `acpToolInfo`
 * directly, while the other tests follow whole runs up to `finish` or `abandon`.
 */
import type { JsonRecord } from '@lumivane/core/formats';
import { expect, it } from 'vitest';
import { createAcpMapper } from './mapper.ts';
import { acpToolInfo } from './tool-calls.ts';

/**
 * Spreading the mapper works because its methods are closures over shared maps and don't use
 * `this`; `all`, `finish` and the rest still act on the same state.
 */
function mapping(subscription = true) {
  const mapper = createAcpMapper({ subscription, refusalText: 'Refused' });
  return { ...mapper, all: (...updates: JsonRecord[]) => updates.flatMap(mapper.feed) };
}

const chunk = (kind: string, text: unknown) => ({ sessionUpdate: `${kind}_chunk`, content: { type: 'text', text } });
const call = (toolCallId: string, fields: object) => ({ sessionUpdate: 'tool_call', toolCallId, ...fields });
/**
 * `sessionUpdate` has to follow the spread, or the 'tool_call' from `call` would win.
 */
const ended = (toolCallId: string, status: string, fields = {}) => ({
  ...call(toolCallId, { status, ...fields }),
  sessionUpdate: 'tool_call_update',
});
/**
 * The line break in the task is deliberate: the tests below expect the card's text on one line,
 * 'Find a' for id 'a'. The name 'scout' comes back as the sub-agent's kind.
 */
const helper = (id: string) =>
  call(id, { title: 'invoke_subagent', rawInput: { name: 'scout', task: `Find\n ${id}` } });
const ofSub = (parent: string, ev: object) => ({ type: 'sub', parent, ev });
const [STOPPED, DONE] = [{ type: 'state', running: false }, { type: 'done' }];
const at = { locations: [{ path: '/p/a' }] };

// Several rows differ in one detail that decides the result. An `oldText` of null makes a new file
// and '' an edit; a title that merely mentions a subagent stays a read or a command; an empty
// `command` gives way to `cmd`. The last rows check that a task is masked, named even without
// input, and cut from 300 to 200 characters plus an ellipsis.
it.for<[JsonRecord, string, object]>([
  [{ kind: 'read', title: 'Read subagent.ts', ...at }, 'read_file', { path: '/p/a' }],
  [{ kind: 'edit', content: [{ type: 'diff', path: '/p/a', oldText: null }] }, 'write_file', { path: '/p/a' }],
  [{ kind: 'edit', content: { type: 'diff', path: '/p/a', oldText: '' } }, 'edit_file', { path: '/p/a' }],
  [{ kind: 'delete', rawInput: { TargetFile: '/p/b' }, ...at }, 'bash', { command: 'rm /p/a /p/b', description: '' }],
  [{ kind: 'execute', rawInput: { command: '', cmd: ['ls', '-l'] } }, 'bash', { command: 'ls -l', description: '' }],
  [{ kind: 'search', title: 'tides', rawInput: [] }, 'grep', { pattern: 'tides' }],
  [{ kind: 'fetch', rawInput: { Url: 'https://a.test' } }, 'web_fetch', { url: 'https://a.test' }],
  [{ title: 'Run mcp_lumivane_kvr01_show_widget', rawInput: { a: 1 } }, 'mcp__lumivane_kvr01__show_widget', { a: 1 }],
  [{ title: 'Run mcp_other_show_widget', locations: 7 }, 'Run mcp_other_show_widget', {}],
  [
    { kind: 'execute', title: 'rm subagent', rawInput: { command: 'rm subagent' } },
    'bash',
    { command: 'rm subagent', description: 'rm subagent' },
  ],
  [{ title: 'invoke_subagent', rawInput: { task: 'Use TOKEN=abc' } }, 'task', { description: 'Use TOKEN=***' }],
  [{ title: 'Run invoke_subagent' }, 'task', { description: '子 agent' }],
  [{ rawInput: { tool: 'spawn_sub_agent', task: 'x'.repeat(300) } }, 'task', { description: `${'x'.repeat(200)}…` }],
])('shows %j as %s', ([given, name, args]) => expect(acpToolInfo(given)).toEqual({ name, args }));

it('marks each run of thoughts once, and passes over what it can’t show', () => {
  const thought = chunk('agent_thought', 'private');
  // Two thoughts in a row give one event, and the message between them and the third makes that
  // one count anew. The rest gives nothing: an echo of the user, a text that is a number, a call
  // of kind 'think' with its end, an end without an id, and an empty update.
  const events = mapping().all(
    ...[thought, thought, chunk('agent_message', 'Hi'), thought, chunk('user_message', 'echo')],
    ...[chunk('agent_message', 7), call('t', { kind: 'think' }), ended('t', 'completed'), ended('', 'failed'), {}],
  );
  expect(events).toEqual([{ type: 'thinking' }, { type: 'delta', text: 'Hi' }, { type: 'thinking' }]);
});

it('ends each card once, as refused whatever the agent says, and those left open with the run', () => {
  const { all, deny, merged, finish } = mapping();
  all(...['a', 'b', 'c'].map((id) => call(id, { kind: 'read', title: 'Old', ...at })));
  // The null kind and the empty locations must not erase what the first update told, while the new
  // title replaces the old one.
  expect(merged({ toolCallId: 'a', title: 'New', kind: null, locations: [] })).toMatchObject({
    ...{ title: 'New', kind: 'read', ...at },
  });
  deny('b');
  const entries = [{ content: 'One', status: 'completed' }, { status: 'weird' }];
  // The second end of 'a' gives nothing, since its card is already closed. 'b' was denied, so
  // 'completed' still shows as refused. 'd' was not announced before, so its end has to open the
  // card first.
  const events = all(...['a', 'a', 'b'].map((id) => ended(id, 'completed')), ended('d', 'failed'));
  expect([...events, ...all({ sessionUpdate: 'plan', entries }), ...finish('max_tokens')]).toMatchObject([
    { type: 'tool_end', id: 'a', isError: false },
    { type: 'tool_end', id: 'b', isError: true, detail: '已拒绝' },
    { type: 'tool_start', id: 'd' },
    { type: 'tool_end', id: 'd', isError: true },
    { id: 'plan-1', name: 'todo_write', args: { todos: [entries[0], { content: '', status: 'pending' }] } },
    { type: 'tool_end', id: 'plan-1' },
    { type: 'tool_end', id: 'c', isError: true, detail: '没有完成' },
    { type: 'assistant_end', stopReason: 'length' },
    DONE,
  ]);
});

it('shows a call as its request for permission has told of it, when only its end is told later', () => {
  const { all, merged } = mapping();
  // The request alone must not count as the call's start. If it did, the update below would give
  // the end without a `tool_start`.
  merged({ toolCallId: 'a', kind: 'execute', title: 'List', rawInput: { command: 'ls' } });
  expect(all(ended('a', 'completed'))).toMatchObject([
    { type: 'tool_start', id: 'a', name: 'bash', args: { command: 'ls' } },
    { type: 'tool_end', id: 'a', name: 'bash', isError: false },
  ]);
});

it.for([true, false])('counts a cost only without a subscription (%s), and for its own run', (subscription) => {
  const { all, begin, finish } = mapping(subscription);
  all({ sessionUpdate: 'usage_update', cost: { amount: 0.5 } });
  // Cached tokens are part of the agent's input count, so 100 with 40 read from the cache leaves
  // 60.
  const usage = { input: 60, output: 7, cacheRead: 40, cacheWrite: 0, calls: 1, subscription };
  expect(finish('refusal', { inputTokens: 100, outputTokens: 7, cachedReadTokens: 40 })).toEqual([
    { type: 'error', message: 'Refused' },
    { type: 'assistant_end', stopReason: 'stop', usage: { ...usage, cost: subscription ? 0 : 0.5 } },
    DONE,
  ]);
  // After `begin` the cost of 0.5 is gone, and with no counts either the closing event carries no
  // usage at all.
  begin();
  expect(finish('end_turn', null)).toEqual([{ type: 'assistant_end', stopReason: 'stop' }, DONE]);
});

it('hands sub-agents to the background, and reports on their cards later, without secrets', () => {
  const { all, finish, abandon, open } = mapping();
  const [a, b, c] = ['a', 'b', 'c'].map((id) => ({ id, text: `Find ${id}` }));
  // Index 1 is the event right behind the first `tool_start`: starting a helper gives a card and
  // then the state of its sub-agent.
  expect(all(helper('a'), helper('b'), helper('c'))[1]).toEqual(
    ofSub('a', { ...STOPPED, running: true, kind: 'scout' }),
  );
  // Each of the three cards gives two events, so 'c' has indexes 4 and 5, and the one list for all
  // three follows at 6.
  expect(finish('end_turn').slice(4, 7)).toEqual([
    { type: 'tool_end', id: 'c', name: 'task', isError: false },
    ofSub('c', { type: 'state', running: true, bg: true }),
    { type: 'bg_tasks', tasks: [a, b, c] },
  ]);
  // The cut falls inside the key.
  const summary = `${['sk', 'made-up-0123456789'].join('-')} ${'x'.repeat(3985)}`;
  // The summary is 21 + 1 + 3985 = 4007 characters, so keeping the last 4000 first would leave a
  // piece of the key that no longer looks like one. Masked first, it is 3989 long and passes
  // uncut. The list shrinks after each end: b and c, then c, then none.
  expect([
    ...all(ended('a', 'completed', { rawOutput: { summary } }), ended('b', 'failed')),
    ...abandon('Why'),
  ]).toEqual([
    ...[ofSub('a', { type: 'delta', text: `*** ${'x'.repeat(3985)}` }), ofSub('a', STOPPED)],
    { type: 'bg_tasks', tasks: [b, c] },
    ...[ofSub('b', { type: 'error', message: '没有完成' }), ofSub('b', STOPPED), { type: 'bg_tasks', tasks: [c] }],
    ...[ofSub('c', { type: 'error', message: 'Why' }), ofSub('c', STOPPED), { type: 'bg_tasks', tasks: [] }],
  ]);
  // The cards were closed when the run finished and the sub-agents have ended, so a second
  // `abandon` has nothing left to report.
  expect([open(), abandon('Why')]).toEqual([0, []]);
});

it('hands nothing to the background when the run is cancelled', () => {
  const { all, finish } = mapping();
  all(helper('a'));
  // The sub-agent ends before its card, and no list of tasks follows. The token count is left out
  // although one was given.
  expect(finish('cancelled', { inputTokens: 1 })).toEqual([
    ...[ofSub('a', { type: 'error', message: '已中止' }), ofSub('a', STOPPED)],
    { type: 'tool_end', id: 'a', name: 'task', isError: true, detail: '已中止' },
    ...[{ type: 'assistant_end', stopReason: 'aborted' }, DONE],
  ]);
});
