/*
 * Tests the delegated sessions against a real store in a folder made anew for each test, while
 * windows, pages and limits are fakes. The fake turn names its session at once and then waits, so
 * a test plays the page by settling the turn or calling its receipt hook. Work goes on in the
 * background after a start, which is why results are awaited with vi.waitFor instead of being read
 * straight after the end.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CliTurnRequest } from '@lumivane/core/channels';
import type { AppWindow } from '@lumivane/runtime';
import { beforeEach, expect, it, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import type { TurnHooks } from '../../outside-agents/index.ts';
import { createDelegations, type Operation, type Report } from './sessions.ts';
import { type Delegation, type DelegationOwner, DelegationStore } from './store.ts';

const owner: DelegationOwner = { botId: 'b_one', chatId: 'c1', id: 'r1', callId: 'call' };
const LIBRARY = '/library';

let folder = '';
let store: DelegationStore;
beforeEach(() => {
  folder = folderWith();
  store = new DelegationStore(folder);
});

/**
 * One call of the fake turn: the hooks it was given, what was posted to it, and the two ways to
 * settle it.
 */
interface Turn extends TurnHooks {
  request: CliTurnRequest;
  sent: unknown[];
  signal: AbortSignal;
  end(text: string): void;
  fail(error: Error): void;
}

/** Sessions whose page is played by the test. */
function setUp(report: Report = async () => true) {
  const turns: Turn[] = [];
  const held: [string, boolean][] = [];
  const ended: string[] = [];
  const reports = vi.fn(report);
  const window = { isDestroyed: () => false } as AppWindow;
  let library = LIBRARY;
  // Runs just before the page names the session, the gap in which a takeover can slip in.
  let before = () => {};
  const sessions = createDelegations({
    store,
    library: () => library,
    request: async (args) => args as unknown as CliTurnRequest,
    pickWindow: async () => window,
    turn(_, request, signal, hooks) {
      const { promise, resolve, reject } = Promise.withResolvers<string>();
      // A resumed session keeps its id. A new one is numbered by the turns so far, so the first is
      // session0.
      const id = request.resume ?? `session${turns.length}`;
      const sent: unknown[] = [];
      // Without this a stopped task would never settle, and its project would stay claimed.
      signal.addEventListener('abort', () => reject(new Error('CLI turn cancelled')));
      turns.push({
        ...{ ...hooks, request, sent, signal, fail: reject },
        // The id has to match the one given to started, or the task ends as failed.
        end: (text) => resolve(JSON.stringify({ id, text })),
      });
      // Has to come before started, because the sessions post 'begin' from within that hook.
      hooks.onInput((message) => sent.push(message));
      before();
      hooks.started?.(id);
      return promise;
    },
    hold(session) {
      held.push([session, true]);
      return () => held.push([session, false]);
    },
    endTurn: (session) => void ended.push(session),
    log() {},
  });
  let calls = 0;
  // Each start gets its own callId (call0, call1 and so on), since a repeated one gives back the
  // earlier session instead of beginning a turn. A test that wants the repeat passes callId
  // itself.
  const start = (project = '/a', operation: Operation = { action: 'start' }, by: Partial<DelegationOwner> = {}) =>
    sessions.startBotZarize({
      ...{ library: LIBRARY, project, prompt: 'Work', operation, report: reports },
      owner: { ...owner, callId: `call${calls++}`, ...by },
    });
  const control = (session: string, action: string, message?: string, by = owner) =>
    sessions.controlBotZarize(LIBRARY, by, session, action, message);
  const openOther = () => {
    library = '/other';
  };
  const meanwhile = (happens: () => void) => {
    before = happens;
  };
  return { sessions, turns, held, ended, reports, start, control, openOther, meanwhile };
}

/**
 * Drops progress reports and keeps the final ones, so an end that was reported twice would show as
 * two entries.
 */
const finals = (reports: { mock: { calls: unknown[][] } }) =>
  reports.mock.calls.flatMap(([id, text, finished]) => (finished ? [[id, text]] : []));

it('returns with the session, holds it to its rights before the turn begins, and reports its end once', async () => {
  const { turns, held, ended, reports, start, control } = setUp();
  const id = await start('/a', { action: 'start', readOnly: true }, { callId: 'same' });
  expect([held, turns[0]!.sent]).toEqual([[[id, true]], ['begin']]);
  // The same call again finds the first record by its receipt. No second turn begins, and the
  // claim on /a does not get in the way.
  expect(await start('/a', { action: 'start' }, { callId: 'same' })).toBe(id);
  expect(turns).toHaveLength(1);
  turns[0]!.end('x'.repeat(5000));
  await vi.waitFor(() => expect(store.read(LIBRARY, owner, id)).toMatchObject({ state: 'finished', delivered: true }));
  // The 5000 characters are cut to 1200, below a heading line of their own.
  expect(finals(reports)).toEqual([[id, expect.stringMatching(/^Zarize .*\nx{1200}$/)]]);
  // The limits are released, but endTurn is not called: a turn that ended by itself needs no
  // stopping, and the next one may be the user's.
  expect([held.at(-1), ended]).toEqual([[id, false], []]);
  await expect(control(id, 'stop')).rejects.toThrow('No active delegated session');
});

it('lets nobody but its own chat reach a session', async () => {
  const { turns, ended, start, control, sessions } = setUp();
  const id = await start();
  for (const other of [
    { ...owner, chatId: 'c2' },
    { ...owner, botId: 'b_two' },
  ])
    for (const action of ['stop', 'steer']) await expect(control(id, action, 'x', other)).rejects.toThrow('No active');
  // The project is /b because the claim is checked before the session's owner, and /a would fail
  // with a different message.
  await expect(start('/b', { action: 'resume', session: id }, { chatId: 'c2' })).rejects.toThrow('Unknown delegation');
  await expect(control('../../x', 'status')).rejects.toThrow('Invalid delegated session ID');

  // Not awaited yet: the message is posted before the first wait inside, so its receipt can be
  // read from sent and confirmed by hand.
  const steered = control(id, 'steer', 'Use tabs');
  const { receipt } = turns[0]!.sent.at(-1) as { receipt: string };
  turns[0]!.receipt?.(receipt, true);
  expect(await steered).toBe('Accepted · steer');
  expect(await control(id, 'stop')).toBe('Requested · stop');
  await vi.waitFor(() => expect(store.read(LIBRARY, owner, id).state).toBe('cancelled'));
  expect([sessions.isBotZarizeLive(LIBRARY, id), ended]).toEqual([false, [id]]);
});

it('lets one task at a time write a project', async () => {
  const { start, sessions } = setUp();
  await start('/a');
  await expect(start('/a/sub')).rejects.toThrow('Another delegated task can write this project');
  // A read-only task claims nothing, so it may work inside a project that is being written.
  await start('/a/sub', { action: 'start', readOnly: true });
  // /ab begins with the same letters as /a but does not lie inside it.
  await start('/ab');
  sessions.stopBotZarize(LIBRARY, 'b_one');
  // A stopped task keeps its claim until its turn has settled, so the start is tried again until
  // the project is free.
  await vi.waitFor(() => start('/a/sub'));
});

it('leaves a session alone that the user has taken over, and a library that was closed', async () => {
  const { turns, start, control, openOther, meanwhile } = setUp();
  const id = await start();
  turns[0]!.end('done');
  await vi.waitFor(() => expect(store.read(LIBRARY, owner, id).delivered).toBe(true));
  // The user's takeover is played by writing the mark into the store, which is where the sessions
  // look for it.
  store.save(LIBRARY, owner, { ...store.read(LIBRARY, owner, id), human: true });
  await expect(start('/a', { action: 'resume', session: id })).rejects.toThrow('The user took over this session');
  await expect(control(id, 'steer', 'x')).rejects.toThrow('The user took over this session');
  expect(JSON.parse(await control(id, 'status'))).toMatchObject({ state: 'finished', human: true });

  store.save(LIBRARY, owner, { ...store.read(LIBRARY, owner, id), human: false });
  // Taken over while the window looks for the session.
  meanwhile(() => store.save(LIBRARY, owner, { ...store.read(LIBRARY, owner, id), human: true }));
  // The check before the turn passes here, and the one in begin has to refuse.
  await expect(start('/a', { action: 'resume', session: id })).rejects.toThrow('The user took over this session');
  // begin saves a whole new record without the mark, so getting as far as that save would have
  // handed the session back to the bot.
  expect(store.read(LIBRARY, owner, id).human).toBe(true);
  openOther();
  await expect(start('/c')).rejects.toThrow('Library changed');
});

it('keeps a result for which the disk had no room', async () => {
  const { turns, start, reports } = setUp();
  const id = await start();
  vi.useFakeTimers();
  // Only the first save fails. The retry comes after 30 seconds, which the 60 seconds of fake time
  // cover.
  vi.spyOn(store, 'save').mockImplementationOnce(() => {
    throw new Error('ENOSPC');
  });
  turns[0]!.end('done');
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  expect(finals(reports)).toEqual([[id, expect.stringMatching(/done$/)]]);
  expect(store.read(LIBRARY, owner, id)).toMatchObject({ state: 'finished', delivered: true });
});

it('offers each undelivered result with the next start, until its chat has it', async () => {
  // The chat takes no report, so each result stays in the store as undelivered.
  const { turns, start } = setUp(async () => false);
  const id = await start();
  turns[0]!.end('first');
  await vi.waitFor(() => expect(store.read(LIBRARY, owner, id).state).toBe('finished'));
  await start('/a', { action: 'resume', session: id });

  // As after a kill: nobody works on the second turn any more.
  const pending = () => new DelegationStore(folder).pending(LIBRARY, owner, () => false);
  // While the second turn counts as live, only the first result is offered.
  expect(store.pending(LIBRARY, owner, () => true).map(({ text }) => text)).toEqual([expect.stringMatching(/first$/)]);
  // The newer turn comes first. With nobody working on it, it is offered as interrupted although
  // it never gave a result.
  const [second, first] = pending();
  expect(second!.text).toMatch(/^Zarize · /);
  expect(store.read(LIBRARY, owner, id)).toMatchObject({ state: 'interrupted', project: '/a' });
  first!.acknowledge();
  // Each pending call opens a new store on the same folder, so this also shows that the
  // acknowledgement reached the disk.
  expect(pending().map(({ receipt }) => receipt)).toEqual([second!.receipt]);
  second!.acknowledge();
  expect([pending(), store.history(LIBRARY, owner, id).length]).toEqual([[], 2]);
  expect(store.pending(LIBRARY, { ...owner, chatId: 'c2' }, () => false)).toEqual([]);
});

it('takes no record from a name that it did not make', () => {
  const record: Delegation = { id: 'abcd1234', project: '/a', state: 'working', updated: 1 };
  store.save(LIBRARY, owner, record);
  const own = join(folder, readdirSync(folder)[0]!);
  // Neither file holds valid JSON, so the list must pass over both by their names without parsing
  // them.
  writeFileSync(join(own, 'abcd1234.json.1b2c'), '{');
  writeFileSync(join(own, 'notes.json'), '{');
  expect(store.list(LIBRARY, owner)).toEqual([record]);
});
