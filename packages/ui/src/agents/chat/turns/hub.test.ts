/*
 * Drives conversations whose engine is `harness` through a fake host and checks what reaches the
 * session, the saved file and the host's mocks. The usual path is to open a page, begin a turn,
 * emit shell events as the host would send them, and compare the messages that result. A turn
 * started with `begin` settles its `ended` promise after a `done` event, so `done` has to be
 * emitted before `ended` is awaited. Tests about a page that was away hand the missed events to
 * `catchUp` before opening the page. Others open two pages on one host, or call `rewindTarget` on
 * a plain message list.
 */
import { type ChatEvent, type ChatMessage, rewindTarget } from '@lumivane/ai/chat';
import { expect, it, vi } from 'vitest';
import { fakeHost, KEY, SAVED } from '../fake-host.ts';

/**
 * `engine: 'harness'` is what `isHubChat` looks for. The session `s1` is the one that `head`
 * reports by default, so a test that means another session has to say so.
 */
const HUB = { ...SAVED, engine: 'harness', harness: { shell: 'any', session: 's1' }, transcript: undefined };
/**
 * One string serves as both text and `cp`. The shell's positions, `kvrCp` and `kvrHead`, are left
 * out unless a test passes them in `more`.
 */
const user = (cp: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  role: 'user',
  text: cp,
  tools: [],
  cp,
  ...more,
});
const answer = (text: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  role: 'assistant',
  text,
  tools: [],
  ...more,
});
const head = (head: string, more = {}): ChatEvent => ({
  type: 'harness_head',
  shell: 'any',
  session: 's1',
  head,
  ...more,
});
const checkpoint = (turn: string, more = {}): ChatEvent => ({
  type: 'checkpoint',
  turn,
  phase: 'pre',
  ok: true,
  ...more,
});
/**
 * Numbers events in a row: `numbered(11, a, b)` gives `a` the `seq` 11 and `b` 12.
 */
const numbered = (from: number, ...events: ChatEvent[]) => events.map((event, at) => ({ ...event, seq: from + at }));

// The saved chat has two messages, so this turn's question `two` sits at index 2, the steered
// `aside` at 4 and the follow-up `next` at 6.
it('binds positions to the message whose turn it is, past an interjection and a follow-up', async () => {
  const host = fakeHost(HUB);
  const page = await host.openChat();
  const { ended } = await host.begin(page);
  for (const text of ['aside', 'next']) await page.sendTurn(KEY, text);
  const [aside, next] = page.session().queued.map(({ id }) => id) as [string, string];
  // The second `m1` delta comes after the interjection but still completes `Begun` above it, since
  // text follows its `itemId`; `m2` starts a new answer below. The `post` checkpoint and the head
  // for the unknown message `nobody` must leave no trace on any message.
  await page.emit(
    ...[checkpoint('2'), { type: 'delta', text: 'Be', itemId: 'm1' } as const],
    { type: 'injected', id: aside, steer: true },
    { type: 'delta', text: 'gun', itemId: 'm1' },
    { type: 'delta', text: 'Noted', itemId: 'm2' },
    ...[head('h2'), checkpoint('9', { phase: 'post' }), head('lost', { msg: 'nobody' })],
    { type: 'injected', id: next },
    ...[checkpoint('3', { ok: false }), head('h3'), { type: 'done' } as const],
  );
  await ended;
  const { messages } = await host.file();
  expect(messages.slice(2)).toMatchObject([
    { text: 'two', kvrCp: '2', kvrHead: 'h2' },
    ...[{ text: 'Begun' }, { text: 'aside' }, { text: 'Noted' }],
    { text: 'next', kvrHead: 'h3' },
  ]);
  // Index 2 has no `keep` because the saved message before it carries no head. Index 6 keeps `h2`,
  // the head of the turn before it, and has no `cp` because its checkpoint came with `ok: false`.
  // Answers and steered messages are no place to rewind to.
  expect([2, 3, 4, 6].map((at) => rewindTarget(messages, at))).toEqual([
    { cp: '2', drop: 'h2' },
    null,
    null,
    { drop: 'h3', keep: 'h2' },
  ]);

  // Compacting makes the earlier heads useless. `two` can still restore its files through
  // checkpoint `2`, while `next` had only its head and so has nothing left.
  await page.emit(head('', { compact: true }));
  expect([2, 6].map((at) => rewindTarget(page.session().messages, at))).toEqual([{ cp: '2' }, null]);
});

it('lets a stopped queue go on in its order, from two windows too, and keeps it when that is stopped again', async () => {
  const host = fakeHost(HUB);
  const page = await host.openChat();
  const { ended } = await host.begin(page);
  for (const text of ['a', 'b', 'c']) await page.sendTurn(KEY, text);
  const ids = page.session().queued.map(({ id }) => id);
  const second = await host.openChat();
  expect(page.isQueuePaused(second.session())).toBe(false);
  await page.emit({ type: 'done' });
  await ended;
  await vi.waitUntil(() => page.isQueuePaused(second.session()));

  // The turn is not ready for others yet.
  host.agent.steer.mockResolvedValue(false);
  // Both windows resume at once, yet `a` may open the turn only once. Seeing `b` offered to
  // `steer` shows that `a` has already left the queue.
  void page.resumeQueue(KEY);
  void second.resumeQueue(KEY);
  await vi.waitUntil(() => host.agent.steer.mock.lastCall?.[1] === ids[1]);
  await page.emit({ type: 'done' });
  for (const each of [page, second]) {
    await vi.waitUntil(() => page.isQueuePaused(each.session()));
    // Real time passes here so that a late retry of the refused `steer` would show up as a shorter
    // queue or a restored draft.
    await new Promise((resolve) => setTimeout(resolve, 250));
    expect(each.session().queued.map(({ id }) => id)).toEqual(ids.slice(1));
    expect(each.takeRestored(KEY)).toBeNull();
  }

  host.agent.steer.mockClear().mockResolvedValue(true);
  await page.resumeQueue(KEY);
  // `b` opens this turn as its question, so only `c` is steered.
  expect(host.agent.steer.mock.calls.map(([, id]) => id)).toEqual([ids[2]]);
  // A queued message keeps its queue id as `cp`, and the empty default drops messages without one.
  // The last two being `a` and `b` proves that neither was lost, doubled or swapped.
  const said = page.session().messages.flatMap(({ cp = [] }) => cp);
  expect(said.slice(-2)).toEqual(ids.slice(0, 2));
});

// The three ways of `takeFromShell`. With a head before the failed message, the shell rolls back
// to `h1` and goes on as `s2`. Without one the cut can't be placed, so `s1` stays. A failed first
// message needs no rollback, as the session is simply dropped.
it.each([
  [{ keep: 'h1' }, 's2', [user('one', { kvrHead: 'h1' }), answer('first')]],
  [undefined, 's1', [user('one'), answer('first')]],
  [undefined, undefined, []],
])('tries a failed message again with %j, on the session %s', async (cut, session, messages) => {
  const failed = [user('two', { kvrCp: '2' }), answer('', { error: 'Overloaded' })];
  const host = fakeHost({ ...HUB, messages: [...messages, ...failed] });
  const page = await host.openChat();
  void page.retryTurn(KEY);
  await vi.waitUntil(() => host.state.running);
  const { harness, project: root } = HUB;
  expect(host.agent.corvash.rollback.mock.calls).toEqual(cut ? [[{ sid: KEY, root, harness, ...cut }]] : []);
  expect(host.agent.configure.mock.lastCall?.[1]).toMatchObject({ harness: { shell: 'any', session } });
});

it('goes back no further than a transfer', () => {
  const messages = [
    ...[user('a', { kvrHead: 'ha' }), user('b', { kvrCp: '2', kvrHead: 'hb' })],
    ...[answer('', { transfer: {} }), user('c', { kvrHead: 'hc' })],
  ];
  // `a` has no checkpoint and its head belongs to the session before the transfer, so nothing can
  // be done there. `b` can restore files, but the present session is cut at its own first head,
  // `hc`. For `c` there is no `keep`, although `hb` comes earlier in the list.
  expect([0, 1, 3].map((at) => rewindTarget(messages, at))).toEqual([
    null,
    { cp: '2', toTransfer: true, drop: 'hc' },
    { drop: 'hc' },
  ]);
});

it('keeps a held message’s pill against notices, and its block against later hits', async () => {
  const page = await fakeHost(HUB).openChat();
  const hit = (rule: 'email' | 'phone' | 'wif', more = {}): ChatEvent => ({
    ...{ type: 'privacy_hit', source: 'prompt', hits: [{ rule, len: 9, head: 'x' }] },
    ...more,
  });
  // The second hit has the same gate but no `block`, and must add its kind without lifting the
  // block. The third has no gate, so it is a mere notice and `phone` stays out of `kinds`.
  await page.emit(hit('email', { gate: 'g', block: true }), hit('wif', { gate: 'g' }), hit('phone'));
  expect(page.session().privacy).toMatchObject({ gate: 'g', block: true, kinds: ['email', 'wif'] });
});

it('keeps the finished turn when a held message that it never had is cancelled, and names a call that was cut', async () => {
  const host = fakeHost(HUB);
  const page = await host.openChat();
  const { ended } = await host.begin(page);
  // Cancelling takes a held message out of the conversation. Here its id matches none, so the last
  // question, `two`, must not go in its place. The aborted call keeps its command `make` as
  // `detail`, with the abort text moved to `kvr.out`.
  await page.emit(
    { type: 'tool_start', id: 'c', name: 'bash', args: { command: 'make' } },
    { type: 'tool_end', id: 'c', name: 'bash', isError: true, detail: '已中止' },
    { type: 'injected', id: 'unknown' },
    { type: 'privacy_done', gate: 'g', choice: 'cancel', msg: 'unknown' },
    { type: 'done' },
  );
  await ended;
  expect(page.session().messages.slice(2)).toMatchObject([
    { text: 'two' },
    { tools: [{ detail: 'make', kvr: { out: '已中止' } }] },
  ]);
});

it('shows a picture anew each time its command has written it, and the command’s output all the while', async () => {
  const host = fakeHost(HUB);
  const page = await host.openChat();
  const { ended } = await host.begin(page);
  const written = async () => {
    await page.emit({ type: 'tool_media', id: 'c', media: ['/a.png'] });
    return page.session().messages.at(-1)!.tools![0]!.kvr!;
  };
  await page.emit({ type: 'tool_start', id: 'c', name: 'bash', args: {} }, { type: 'tool_out', id: 'c', text: 'one' });
  const first = await written();
  // The path is the same both times, so only `mediaRev` can tell the view to load the picture
  // again. The pause sets the two writes apart in time.
  await new Promise((resolve) => setTimeout(resolve, 2));
  const second = await written();
  expect([first, second]).toMatchObject([
    { media: ['/a.png'], live: 'one' },
    { media: ['/a.png'], live: 'one' },
  ]);
  expect(second.mediaRev).toBeGreaterThan(first.mediaRev!);
  await page.emit({ type: 'done' });
  await ended;
});

/**
 * A page that went away mid-turn: `turnOpen` is 10, so the missed events start at 11.
 */
const OPEN = { ...HUB, turnOpen: 10, messages: [user('t1'), answer('One', { unfinished: true })] };
const MISSED: ChatEvent[] = [{ type: 'delta', text: ' two' }];

// Only a turn with both `assistant_end` and `done` counts as finished. `toEqual` treats an absent
// key like `undefined`, so the empty marks also demand that `interrupted` and `turnOpen` are
// cleared.
it.each<[string, ChatEvent[], object]>([
  ['ended', [{ type: 'assistant_end', stopReason: 'stop' }, head('h1'), { type: 'done' }], {}],
  ['was closed after a crash', [{ type: 'done' }], { interrupted: true }],
  ['just broke off', [], { interrupted: true }],
])('catches up with a turn that %s while the page was away', async (_, ending, marks) => {
  const host = fakeHost(OPEN);
  host.agent.corvash.catchUp.mockResolvedValue({ events: numbered(11, ...MISSED, ...ending), last: 20, reset: false });
  const page = await host.openChat();
  const { running, interrupted, turnOpen, messages } = page.session();
  expect({ running, interrupted, turnOpen }).toEqual({ running: false, ...marks });
  expect(messages[1]).toEqual(answer('One two'));
});

it('takes over the cards of a shell whose window is gone', async () => {
  const host = fakeHost(HUB);
  await host.begin(await host.openChat());
  await host.openChat();
  await vi.waitFor(() => expect(host.agent.corvash.takeOver).toHaveBeenCalledWith(KEY));
});

it('hears the shell again in a conversation that was deleted here and comes back from another computer', async () => {
  const page = await fakeHost(HUB).openChat();
  await page.emit(...numbered(9, { type: 'harness_model', model: 'any' }));
  page.handlers.op?.(KEY, { type: 'deleted' });
  await page.openChat('.vibe', 'chat1');
  // The number 1 is lower than the 9 seen before the deletion. If the last number seen outlived
  // the conversation, this event would be dropped as old.
  await page.emit(...numbered(1, { type: 'delta', text: 'Here' }));
  expect(page.texts()).toEqual(['one', 'first', 'Here']);
});

/**
 * The call itself is done, hence `ok`, while its subagent still runs in the background.
 */
const helper = (id: string) => ({
  id,
  name: 'task',
  status: 'ok' as const,
  sub: { tools: [], running: true, bg: true },
});
const B_RUNS = [{ id: 'b', text: 'Stock' }];

// Events 11 to 15 end helper `a` but say nothing of `b`, so the `bg` list decides. If it names
// `b`, `turnOpen` moves on to 15 for the next reload; otherwise `b` is marked as cut off and
// `turnOpen` is cleared, as `closeHubTurn` keeps it only for running background subagents.
it.each([
  ['still runs', B_RUNS, { running: true }, 15],
  ['ended with the application', undefined, { running: false, error: '被中断了，没有做完' }, undefined],
])('hears what subagents did while the page was away, of which one %s', async (_, bg, second, turnOpen) => {
  const messages = [user('t1'), answer('Sent out', { tools: [helper('a'), helper('b')] })];
  const host = fakeHost({ ...HUB, turnOpen: 10, messages });
  const events = numbered(
    11,
    ...[{ type: 'shell_turn' } as const, { type: 'sub', parent: 'a', ev: { type: 'state', running: false } } as const],
    ...[{ type: 'delta', text: 'Found' } as const, { type: 'assistant_end', stopReason: 'stop' } as const],
    { type: 'done' },
  );
  host.agent.corvash.catchUp.mockResolvedValue({ events, last: 15, reset: false, ...{ bg } });
  const page = await host.openChat();
  await vi.waitFor(() => expect(page.session().messages[1]!.tools[1]!.sub).toMatchObject(second));
  expect([page.texts(), page.session().messages[1]!.tools[0]!.sub?.error]).toEqual([
    ['t1', 'Sent out', 'Found'],
    undefined,
  ]);
  expect([page.session().running, page.session().bg, page.session().turnOpen]).toEqual([false, bg, turnOpen]);
});

it('shows a shell’s own continuation only when it has something to say', async () => {
  const page = await fakeHost(HUB).openChat();
  await page.emit({ type: 'shell_turn' });
  expect(page.session().running).toBe(true);
  // The first continuation ends without text and must leave no empty answer. The two `shell_turn`
  // events after it open a single one.
  await page.emit({ type: 'done' }, { type: 'shell_turn' }, { type: 'shell_turn', msg: true });
  await page.emit({ type: 'delta', text: 'Built' }, { type: 'done' });
  expect([page.texts(), page.session().running]).toEqual([['one', 'first', 'Built'], false]);
});

it('lets nothing flow into the card of a transfer, nor past it into the former shell’s answer', async () => {
  const before = [user('a'), answer('Old', { textItems: ['m1'] }), answer('', { transfer: {} })];
  const host = fakeHost({ ...HUB, messages: before });
  const page = await host.openChat();
  await page.emit({ type: 'shell_turn' }, { type: 'done' });
  await vi.waitFor(() => expect(page.session()).toMatchObject({ running: false, messages: before }));
  // `m1` is also an item of the old answer. Matching by `itemId` has to stop at the transfer card,
  // or `New` would be appended to `Old`.
  await page.emit({ type: 'shell_turn' }, { type: 'delta', text: 'New', itemId: 'm1' }, { type: 'done' });
  await vi.waitFor(() => expect(page.session().running).toBe(false));
  expect(page.session().messages).toEqual([...before, expect.objectContaining({ text: 'New' })]);
});

it('deletes the checkpoints of a working copy through the project, as the copy may be gone', async () => {
  const host = fakeHost({ ...HUB, project: '/copy', workingCopy: { branch: 'b', of: '/project' } });
  const cpPrune = vi.fn(async () => ({ ok: true }));
  const worktreeFinish = vi.fn(async () => ({ ok: true, removed: true }));
  // With no other stored chat in the folder, `isFolderShared` lets the working copy be finished.
  // The copy has no `owner`, so the conversation's own key is used as `sid`.
  Object.assign(host.agent, { chatHeads: async () => [] });
  Object.assign(host.agent.corvash, { cpPrune, worktreeFinish });
  const page = await host.openChat();
  await page.deleteChat('.vibe', 'chat1');
  expect(cpPrune.mock.calls).toEqual([[{ sid: KEY, root: '/project' }]]);
  expect(worktreeFinish.mock.calls).toEqual([[{ sid: KEY, root: '/copy' }]]);
});
