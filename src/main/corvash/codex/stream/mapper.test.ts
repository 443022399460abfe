/*
 * Feeds made-up notifications to a mapper and compares the events that come out. The small
 * builders make method and params pairs, inChild moves such a pair to another thread, and feeder
 * joins the events of all pairs into one flat list. State lives in the mapper, so a test that
 * feeds in several steps keeps one mapper, while run takes a fresh one each time. Warned field
 * names and the image folder are shared by the whole module, so the tests that depend on them set
 * them first.
 */
import { expect, it } from 'vitest';
import { folderWith } from '../../../../../tests/harness/folder.ts';
import { setImageStash } from '../../media/index.ts';
import { resetFieldWarnings } from './fields.ts';
import { createCodexMapper } from './mapper.ts';

type Note = [method: string, params?: object];

const started = (item: object): Note => ['item/started', { item }];
const completed = (item: object): Note => ['item/completed', { item }];
const ended = (status?: string, error?: object): Note => ['turn/completed', { turn: { status, error } }];
/**
 * The mapper of feeder has main as its thread, so this id sends the notification to the
 * sub-agents. Notifications without a threadId count as the main thread's.
 */
const inChild = ([method, params]: Note): Note => [method, { ...params, threadId: 'child' }];
/**
 * The default mapper is made once per call of feeder, so the returned function keeps its state
 * from one call to the next.
 */
const feeder =
  (mapper = createCodexMapper(() => 'main')) =>
  (...notes: Note[]) =>
    notes.flatMap(([method, params = {}]) => mapper.feed({ method, params: { ...params } }));
const run = (...notes: Note[]) => feeder()(...notes);

const SECRET = `sk-${'a1B2'.repeat(8)}`;
const command = { id: 'c', type: 'commandExecution', command: 'ls', cwd: '/p' };
const change = (type: string, path: string, diff = 'x\n') => ({ path, kind: { type }, diff });
const summary = (delta: string, summaryIndex: number): Note => [
  'item/reasoning/summaryTextDelta',
  { itemId: 'r', summaryIndex, delta },
];

// An array given to toMatchObject must match in length too, so a text that was told twice fails
// here although only some members are compared.
it('gives each text once, whether it came in pieces or whole', () => {
  // The blank middle part must vanish: told whole, the summary reads as the first and last part
  // with one empty line between them.
  const reasoning = { id: 'r', type: 'reasoning', summary: ['甲', ' ', '乙'] };
  const question = {
    id: 'q',
    type: 'agentMessage',
    text: 'Which?',
    delivery: 'async',
    questions: [{ title: 'Which?' }],
  };
  // Item m had a delta, so its full text is not told again, while n had none and gives its text
  // whole. The second start of the reasoning adds no second thinking event, the question comes
  // once for its start and end, and the plan that ends without text falls back on its delta.
  expect(
    run(
      ...[started(reasoning), started(reasoning), summary('先', 0), summary('再', 1), completed(reasoning)],
      completed({ ...reasoning, id: 'whole' }),
      ['item/agentMessage/delta', { itemId: 'm', delta: '你好' }],
      ...['m', 'n'].map((id) => completed({ id, type: 'agentMessage', text: '整段' })),
      ...[started(question), completed(question)],
      ['item/plan/delta', { itemId: 'p', delta: '## Plan' }],
      completed({ id: 'p', type: 'plan' }),
    ),
  ).toMatchObject([
    { type: 'thinking' },
    ...['先', '\n\n再', '甲\n\n乙'].map((text) => ({ type: 'thinking_delta', text })),
    { type: 'delta', text: '你好', itemId: 'm' },
    { type: 'delta', text: '整段', itemId: 'n' },
    { type: 'ask_user', id: 'codex-async-q', async: true, questions: [{ key: '0' }] },
    ...['plan_delta', 'plan'].map((type) => ({ type, id: 'p', text: '## Plan' })),
  ]);
});

const png = { type: 'image', data: 'AAAA', mimeType: 'image/png' };
/**
 * The t in the file name is the id that the test below gives to each item.
 */
const stashed = [expect.stringMatching(/codex-t-0-.*\.png$/)];

// Each row holds an item, the name of its card and the remaining members of tool_end. Months count
// from 0 in Date, so 2030, 2, 4 is the fourth of March and reads 3/4; it is built in local time,
// so the text does not depend on the time zone.
it.each<[object, string, object]>([
  [{ ...command, status: 'completed', exitCode: 0, durationMs: 5 }, 'bash', { isError: false, ms: 5, exitCode: 0 }],
  [
    { ...command, status: 'completed', exitCode: 2, aggregatedOutput: '\x1b[31mno\n' },
    'bash',
    { isError: true, exitCode: 2, output: 'no' },
  ],
  [
    { type: 'fileChange', status: 'declined', changes: [change('add', '/p/a.png')] },
    'write_file',
    { isError: true, detail: '已拒绝' },
  ],
  [{ type: 'mcpToolCall', server: 'gh', tool: 'pr', error: 'e' }, 'mcp__gh__pr', { isError: true, output: 'e' }],
  [
    { type: 'mcpToolCall', server: 's', tool: 't', result: { content: [{ type: 'text', text: 'ok' }, png] } },
    'mcp__s__t',
    { isError: false, output: 'ok', media: stashed },
  ],
  [
    { type: 'dynamicToolCall', tool: 'd', success: false, contentItems: [{ type: 'inputText', text: 'no' }, png] },
    'd',
    { isError: true, output: 'no', media: stashed },
  ],
  [
    { type: 'imageGeneration', status: 'completed', savedPath: '/g/a.png', result: 'AAAA' },
    'image_gen',
    { isError: false, media: ['/g/a.png'] },
  ],
  [
    { type: 'imageGeneration', failure: { type: 'usageLimitExceeded', resetsAt: +new Date(2030, 2, 4, 5, 6) / 1000 } },
    'image_gen',
    { isError: true, detail: '生图额度用完了，3/4 05:06 恢复' },
  ],
])('draws the card of a finished tool (%#)', (item, name, end) => {
  setImageStash(folderWith({}));
  // No start was fed, so the end has to bring its own tool_start. toEqual also refuses extra
  // members, which proves that the declined row has no output and no tool_result.
  expect(run(completed({ ...item, id: 't' }))).toEqual([
    { type: 'tool_start', id: 't', name, args: expect.any(Object) },
    { type: 'tool_end', id: 't', name, ...end },
  ]);
});

it('keeps the latest changes for an approval, and shows them all in one diff', () => {
  const mapper = createCodexMapper();
  const [feed, item] = [feeder(mapper), { id: 'f', type: 'fileChange' }];
  const changes = [change('update', '/p/a', '@@ -1 +1 @@\n-a\n+b\n'), change('add', '/p/b')];
  // The start has one entry that is no object, and the patch update then replaces the whole list
  // instead of adding to it.
  feed(started({ ...item, changes: [null] }), ['item/fileChange/patchUpdated', { itemId: 'f', changes }]);
  expect(mapper.changes('f')).toEqual(changes);
  // The finished item has no changes of its own, so the diff must come from the card. In the
  // pattern, m anchors at each line and s lets the dot run across lines from the first file to the
  // second.
  expect(feed(completed({ ...item, status: 'completed' }))).toMatchObject([
    { type: 'tool_result', diff: expect.stringMatching(/^-a\n\+b$.*^\+x$/ms) },
    { type: 'tool_end', isError: false },
  ]);
});

it('closes open cards with the turn, once, and lets a late end mend the same card', () => {
  const mapper = createCodexMapper();
  const feed = feeder(mapper);
  // Cached tokens are part of the input, so 150 less 30 gives the 120 expected below.
  const last = { totalTokens: 200, inputTokens: 150, cachedInputTokens: 30, outputTokens: 50 };
  feed(started(command), ['thread/tokenUsage/updated', { tokenUsage: { last, modelContextWindow: 1000 } }]);
  // The same end is fed twice and must yield one set of events. The card closes as an error
  // because its command never reported an end.
  expect(feed(ended('completed'), ended('completed'))).toMatchObject([
    { type: 'tool_end', id: 'c', isError: true, detail: '没有完成' },
    { type: 'harness_ctx', used: 200, window: 1000 },
    { type: 'assistant_end', stopReason: 'stop', usage: { input: 120, output: 50, cacheRead: 30 } },
    { type: 'done' },
  ]);
  // The one expected event shows that no second tool_start is given for a card that was already
  // closed.
  expect(feed(completed({ ...command, status: 'completed' }))).toMatchObject([{ type: 'tool_end', isError: false }]);
  feed(['turn/started', { turn: { id: 'next' } }], started({ ...command, id: 'd' }));
  // The turn is already known from its start, so this later name must not replace it.
  mapper.setTurn('stale');
  expect([mapper.turnId, mapper.openCommands()]).toEqual(['next', ['d']]);
  // An aborted turn reports neither context nor usage, though the mapper still holds the numbers
  // from before.
  expect(feed(ended('interrupted'))).toEqual([
    { type: 'tool_end', id: 'd', name: 'bash', isError: true, detail: '已中止' },
    { type: 'assistant_end', stopReason: 'aborted' },
    { type: 'done' },
  ]);
});

it('tells retries as progress and the last error once, with the window that is used up', () => {
  // In seconds and an hour and a half ahead; the event carries it in milliseconds, hence the
  // factor of 1000 below.
  const resetsAt = Math.round(Date.now() / 1000) + 5400;
  const error = { message: 'Try again at 3:37 PM.', codexErrorInfo: 'usageLimitExceeded' };
  // The limits come first because the error is described with the windows known at that moment:
  // 300 minutes become the 5 hours in the message. The failed end repeats the same error and must
  // add no second one.
  expect(
    run(
      [
        'account/rateLimits/updated',
        { rateLimits: { primary: { usedPercent: 100, windowDurationMins: 300, resetsAt } } },
      ],
      ['error', { willRetry: true, error: { message: 'Reconnecting... 2/5' } }],
      ['error', { error }],
      ended('failed', error),
    ),
  ).toMatchObject([
    { type: 'rate_limits' },
    { type: 'reconnecting', attempt: 2, max: 5 },
    { type: 'error', kind: 'usage_limit', resetsAt: resetsAt * 1000, message: expect.stringContaining('5小时') },
    ...['assistant_end', 'done'].map((type) => ({ type })),
  ]);
});

it('folds the thread of a sub-agent into its card', () => {
  const activity = { type: 'subAgentActivity', agentThreadId: 'child', agentPath: '/root/scout' };
  const sub = (ev: object) => ({ type: 'sub', parent: 'a', ev });
  // The text that comes before the card is dropped, and the second start for the same child thread
  // opens no new card. The failure shows up inside the card, which itself ends without an error.
  // The wait call draws nothing.
  expect(
    run(
      inChild(['item/agentMessage/delta', { delta: 'before its card' }]),
      ...['a', 'again'].map((id) => started({ ...activity, id, kind: 'started' })),
      inChild(completed({ ...command, status: 'declined' })),
      inChild(completed({ id: 'm', type: 'agentMessage', text: 'Found' })),
      inChild(ended('failed', { message: 'boom' })),
      completed({ id: 'w', type: 'collabAgentToolCall', tool: 'wait' }),
      completed({ ...activity, id: 'z', kind: 'completed' }),
    ),
  ).toMatchObject([
    { type: 'tool_start', id: 'a', name: 'task', args: { description: 'scout' } },
    sub({ type: 'state', running: true }),
    ...[sub({ type: 'tool_start', name: 'bash' }), sub({ type: 'tool_end', isError: true })],
    ...[sub({ type: 'delta', text: 'Found' }), sub({ type: 'error', message: 'boom' })],
    sub({ type: 'state', running: false }),
    { type: 'tool_end', id: 'a', isError: false },
  ]);
});

it('gives step lists of one moment cards of their own', () => {
  // The 7 is no object but keeps its place in the list, as a step without text that is pending.
  const steps: Note = ['turn/plan/updated', { plan: [{ step: 'a', status: 'inProgress' }, 7] }];
  const cards = run(steps, steps).filter((event) => event.type === 'tool_start');
  expect(cards[0]?.args.todos).toEqual([
    { content: 'a', status: 'in_progress' },
    { content: '', status: 'pending' },
  ]);
  // Both lists come from the same turn and may fall in the same millisecond, so only the counter
  // in the id tells them apart.
  expect(cards[0]?.id).not.toBe(cards[1]?.id);
});

it('lets no secret into an event', () => {
  const events = run(
    ...[started(command), completed({ ...command, aggregatedOutput: SECRET }), summary(SECRET, 0)],
    ['item/commandExecution/outputDelta', { itemId: 'c', delta: SECRET }],
    started({ id: 'a', type: 'subAgentActivity', agentThreadId: 'child' }),
    inChild(['item/agentMessage/delta', { delta: SECRET }]),
    ended('failed', { message: SECRET }),
  );
  // Guards the next check, which would also pass if the mapper had dropped the events instead of
  // masking them.
  expect(events.length).toBeGreaterThan(8);
  expect(JSON.stringify(events)).not.toContain(SECRET);
});

it('survives members of any shape, and reports each drift once', () => {
  // The set of warned keys belongs to the module, so keys reported by earlier tests would be
  // missing here.
  resetFieldWarnings();
  const warned: string[] = [];
  // The name constructor is inherited by plain objects, so a lookup by type in one would find
  // something that is no tool.
  const types = ['commandExecution', 'fileChange', 'mcpToolCall', 'imageGeneration', 'reasoning', 'constructor'];
  for (const odd of [null, 7, [null], { a: null }]) {
    const members = ['command', 'changes', 'result', 'error', 'failure', 'summary', 'message', 'codexErrorInfo'];
    const fields = Object.fromEntries(members.map((member) => [member, odd]));
    const items = types.flatMap((type) => [started, completed].map((note) => note({ ...fields, id: type, type })));
    const feed = feeder(createCodexMapper(undefined, (key) => warned.push(key)));
    feed(started({}), ...items, ['error', { error: fields }], ['error', { error: fields, willRetry: true }], ended());
  }
  // Four mappers see bad fields, yet each key appears once, in the order in which the first round
  // meets it.
  const keys = ['item.id', 'commandExecution.command', 'fileChange.changes', 'mcpToolCall.server/tool', 'turn.status'];
  expect(warned).toEqual(keys);
});
