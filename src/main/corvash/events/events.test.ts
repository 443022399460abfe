/*
 * Exercises the journal, the hub and the run summary together with real files in test folders. The
 * journal tests often open a second journal on the same folder, which has only the file to go by.
 * The hub tests do the same with a second hub on a shared journal, to act out a restart of the
 * application. Windows and cards are plain records, so a test itself decides when a window closes
 * and who answers first.
 */
import { appendFileSync, existsSync, mkdirSync, readFileSync, statSync, utimesSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { KvEvent } from '@lumivane/core/channels';
import { describe, expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { createHub, type HubOpts } from './hub.ts';
import { createJournal } from './journal.ts';
import { createRuns } from './runs.ts';

const delta = (seq: number, text = 'x'): KvEvent => ({ type: 'delta', text, seq });
const seqs = (events: KvEvent[]) => events.map(({ seq }) => seq);
const newFolder = () => join(folderWith(), 'runs');

describe('the journal', () => {
  it('records only numbered events that last, and steps over a torn line', () => {
    const folder = newFolder();
    const journal = createJournal(folder);
    // Only the first should be recorded: `tool_out` has a number but does not last, and this
    // `done` has no number.
    const events: KvEvent[] = [delta(5), { type: 'tool_out', id: 't', text: 'x', seq: 6 }, { type: 'done' }];
    expect(events.map((event) => journal.append('a', event))).toEqual([true, false, false]);
    // A line broken off in mid-write, without its line break. Event 8, appended next, must not be
    // lost by being joined to it.
    appendFileSync(journal.file('a'), '{"seq":7');
    const later = createJournal(folder);
    later.append('a', delta(8));
    expect([seqs(later.since('a', 0)), later.last('a'), later.floor('a')]).toEqual([[5, 8], 8, 0]);
    // The mask covers the permission bits of group and others, so only the owner may have access.
    expect(statSync(journal.file('a')).mode & 0o077).toBe(0);
  });

  it('keeps every id inside its folder and apart', () => {
    const folder = newFolder();
    // Ids that would collide if slashes were merely replaced or long names merely cut. `file` is
    // passed on without its journal, so it must work without `this`.
    const files = ['a/../b', 'a/b', 'a_b', '', 'x'.repeat(90), 'x'.repeat(91)].map(createJournal(folder).file);
    expect([new Set(files).size, new Set(files.map(dirname))]).toEqual([6, new Set([folder])]);
  });

  it('drops its older half by bytes, and still knows its numbers when nothing is left', () => {
    const folder = newFolder();
    const journal = createJournal(folder, { maxBytes: 2000 });
    // This character takes three bytes in UTF-8, so each text is 120 bytes, and 60 of them go far
    // past the limit of 2000. Counting characters would let the file grow too large.
    for (let seq = 1; seq <= 60; seq++) journal.append('a', delta(seq, '字'.repeat(40)));
    const kept = seqs(journal.since('a', 0));
    // The floor is the highest number trimmed away, so the first one kept is the floor plus 1.
    expect([kept[0], kept.at(-1)]).toEqual([createJournal(folder).floor('a') + 1, 60]);
    expect(statSync(journal.file('a')).size).toBeLessThanOrEqual(2000);
    // One event larger than the whole limit leaves only the mark, from which a new journal must
    // still learn that 61 was the last number.
    journal.append('a', delta(61, 'x'.repeat(5000)));
    expect(readFileSync(journal.file('a'), 'utf8')).toBe('{"trimmedThrough":61}\n');
    expect(createJournal(folder).last('a')).toBe(61);
  });

  it('prunes what has been idle for 30 days', () => {
    const journal = createJournal(newFolder());
    for (const sid of ['old', 'new']) journal.append(sid, delta(1));
    // utimesSync takes seconds; 40 × 86,400 puts the file 40 days back, past the 30 allowed.
    utimesSync(journal.file('old'), 0, Date.now() / 1000 - 40 * 86_400);
    expect([journal.prune(), journal.last('old'), journal.last('new')]).toEqual([1, 0, 1]);
  });
});

describe('the event hub', () => {
  const newWindow = () => ({ got: [] as KvEvent[], closers: [] as (() => void)[] });
  type Window = ReturnType<typeof newWindow>;

  function setUp(opts: Partial<HubOpts<Window>> = {}) {
    const journal = opts.journal ?? createJournal(newFolder());
    const hub = createHub<Window>({
      deliver: (window, _, event) => window.got.push(event),
      alive: () => true,
      // Keeps the hub's callback, so that a test closes a window by calling it.
      onGone: (window, gone) => window.closers.push(gone),
      ...opts,
      journal,
    });
    // Each card shown lands here in order of presentation, with the function that answers it.
    const cards: { window: Window; signal: AbortSignal; answer(value: string): void }[] = [];
    const present = (window: Window, signal: AbortSignal) =>
      new Promise<string>((answer) => cards.push({ window, signal, answer }));
    const ask = (signal?: AbortSignal, fallback?: Window) => hub.fanout('a', present, 'deny', signal, fallback);
    return { hub, journal, cards, ask, one: newWindow(), two: newWindow() };
  }

  it('delivers to owner and subscribers, whatever fails on the way, until they go', () => {
    const fail = () => {
      throw new Error('broken');
    };
    const { hub, journal, one, two } = setUp({ tap: fail });
    // A folder in the place of the journal file makes writing to it fail.
    mkdirSync(journal.file('a'), { recursive: true });
    one.got.push = fail;
    hub.setOwner('a', one);
    for (const sid of ['a', 'b']) hub.subscribe(sid, two);
    // Both targets count, although delivery to the first throws. The second window is in two chats
    // but is watched once, hence a single closer.
    expect([hub.emit('a', delta(1)), seqs(two.got), two.closers.length]).toEqual([2, [1], 1]);
    for (const window of [one, two]) window.closers[0]!();
    expect([hub.emit('a', delta(2)), hub.owner('a'), hub.subscriberCount('b')]).toEqual([0, undefined, 0]);
  });

  // With 61 as the last number, 57 lacks 58 to 60, because the `tool_out` numbered 61 is not in
  // the journal. 62 is ahead of the chat, and 49 would need 11 events where 10 are allowed, so
  // both start over.
  it.for([
    [57, [58, 59, 60], false],
    [61, [], false],
    [undefined, [], false],
    [62, [], true],
    [49, [], true],
  ] as const)('catches up from %s while a command prints', ([applied, missed, reset]) => {
    const { hub, one } = setUp({ catchMax: 10 });
    for (let seq = 1; seq <= 60; seq++) hub.emit('a', delta(seq));
    hub.emit('a', { type: 'tool_out', id: 't', text: 'x', seq: 61 });
    expect(hub.subscribe('a', one, applied)).toEqual({ events: missed.map((seq) => delta(seq)), last: 61, reset });
  });

  it('has a page start over whose gap was trimmed away', () => {
    const { hub, journal } = setUp({ journal: createJournal(newFolder(), { maxBytes: 300 }) });
    for (let seq = 1; seq <= 10; seq++) hub.emit('a', delta(seq, 'x'.repeat(40)));
    // A page one step below the floor has missed a trimmed event; a page exactly at the floor can
    // still get all that follows.
    expect([-1, 0].map((step) => hub.catchUp('a', journal.floor('a') + step).reset)).toEqual([true, false]);
  });

  it('closes, once, the turn and the cards that the last run left open', () => {
    const { hub, journal } = setUp();
    // Left open are the tool `t2`, the question `q` and the turn itself.
    const events: KvEvent[] = [
      { type: 'tool_start', id: 't1', name: 'read', args: {} },
      { type: 'tool_end', id: 't1', name: 'read', isError: false },
      { type: 'tool_start', id: 't2', name: 'bash', args: {} },
      { type: 'ask_user', id: 'q', questions: [] },
    ];
    for (const [index, event] of events.entries()) hub.emit('a', { ...event, seq: index + 1 });
    // The first look by the new hub appends the four closing events, numbered 5 to 8 after the 4
    // already recorded.
    const next = setUp({ journal }).hub;
    expect(next.catchUp('a', 4).events).toMatchObject([
      { type: 'tool_end', id: 't2', seq: 5 },
      { type: 'ask_done', id: 'q', state: 'cancelled' },
      { type: 'assistant_end' },
      { type: 'done', seq: 8 },
    ]);
    next.emit('a', { type: 'bg_tasks', tasks: [], seq: 9 });
    // A third hub must find the turn closed already; closing it again would push the number past
    // 9.
    expect(setUp({ journal }).hub.lastSeq('a')).toBe(9);
  });

  it('tells of background tasks only while they can still run', () => {
    const { hub, journal } = setUp();
    const tasks = [{ id: 't', text: 'Search' }];
    hub.emit('a', { type: 'bg_tasks', tasks, seq: 1 });
    // The second hub shares the journal but not the memory, so it reports no tasks.
    expect([hub.catchUp('a', 1).bg, setUp({ journal }).hub.catchUp('a', 1).bg]).toEqual([tasks, undefined]);
    hub.emit('a', { type: 'done', seq: 2 });
    expect(hub.catchUp('a', 1).bg).toBeUndefined();
  });

  it('lets the first answer win, and tells the other cards what it was', async () => {
    const { hub, cards, ask, one, two } = setUp();
    hub.setOwner('a', one);
    const answer = ask();
    // Neither the repeated `two` nor the owner `one` gets a second card, since a question
    // remembers whom it has tried.
    for (const window of [two, two, one]) hub.subscribe('a', window);
    // `one` is still the owner and keeps its card, whereas `two` loses its card below and gets a
    // new one on return. That makes three cards, with only the middle one withdrawn.
    hub.unsubscribe('a', one);
    hub.unsubscribe('a', two);
    hub.subscribe('a', two);
    expect(cards.map(({ signal }) => signal.aborted)).toEqual([false, true, false]);
    // An answer from a withdrawn card must not count, so `allow` is the first valid one and
    // becomes the abort reason of the owner's card.
    cards[1]!.answer('withdrawn');
    cards[2]!.answer('allow');
    cards[0]!.answer('late');
    expect([await answer, cards[0]!.signal.reason, hub.pendingCount('a')]).toEqual(['allow', 'allow', 0]);
  });

  it('keeps a question whose window has closed, until Stop or the end of the chat', async () => {
    const { hub, journal, cards, ask, one, two } = setUp();
    const stop = new AbortController();
    hub.setOwner('a', one);
    hub.emit('a', delta(1));
    const stopped = ask(stop.signal);
    one.closers[0]!();
    // The window is gone and its card withdrawn, so this answer must leave the question open.
    cards[0]!.answer('allow');
    // No target is left, so the fallback window gets the card.
    const forgotten = ask(undefined, two);
    // Gives the late answer its turn to be handled before the count is taken.
    await Promise.resolve();
    expect([hub.pendingCount('a'), cards[1]!.window]).toEqual([2, two]);
    stop.abort();
    hub.forget('a');
    // Stop settles the first question and forgetting the chat the second. The third is asked with
    // a signal already aborted, so it shows no card, and `cards` stays at two.
    expect(await Promise.all([stopped, forgotten, ask(stop.signal, two)])).toEqual(['deny', 'deny', 'deny']);
    expect([cards.map(({ signal }) => signal.aborted), existsSync(journal.file('a'))]).toEqual([[true, true], false]);
  });

  it('remembers the newest command ids of each chat', () => {
    const { hub } = setUp({ seenMax: 2 });
    // With room for two, `c3` pushes out `c1`: it is the oldest, as seeing an id again does not
    // renew it. So the last `c1` counts as new. Empty ids are never remembered, and chat `b` has a
    // memory of its own.
    const seen = ['c1', 'c1', '', '', 'c2', 'c1', 'c3', 'c1'].map((id) => hub.seen('a', id));
    expect([...seen, hub.seen('b', 'c3')].map(Number).join('')).toBe('010001000');
  });
});

it('tells how each last turn ended, by its last error', () => {
  const runs = createRuns('b1');
  const limit: KvEvent = { type: 'error', message: '', kind: 'usage_limit', resetsAt: 1234 };
  // The turns are numbered across all chats, so the second turn of `a` is number 4. It has no
  // error and clears the earlier failure, while in `c` the later plain error replaces the usage
  // limit.
  const turns: [string, ...KvEvent[]][] = [
    ['a', limit],
    ['b', limit],
    ['c', limit, { type: 'error', message: '' }],
    ['a'],
  ];
  for (const [sid, ...events] of turns)
    for (const event of [...events, { type: 'done' } as const]) runs.note(sid, event);
  const idle = { run: false, appr: 0, ask: 0 };
  // `d` is listed because it is running, without an end; the idle `e`, which has had no turn, is
  // left out.
  expect(runs.snapshot((sid) => ({ ...idle, run: sid === 'd' }), ['d', 'e']).chats).toEqual({
    a: { ...idle, end: { n: 4, failed: false } },
    b: { ...idle, end: { n: 2, failed: true, quota: true, resetsAt: 1234 } },
    c: { ...idle, end: { n: 3, failed: true } },
    d: { ...idle, run: true },
  });
});
