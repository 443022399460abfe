// The real Codex judges: what counts is the history that its model gets next.
import { expect, it, type TestContext, vi } from 'vitest';
import { type Reply, textOf } from '../../../../tests/harness/fake-model.ts';
import { codex, openShellChat, until } from '../../../../tests/harness/shell-chat.ts';
import type { HistoryItem } from '../history/index.ts';

// Runs chats against a scripted model and compares what the model is sent with what the adapter
// reads back as history. `openChat` gives each test the same helpers: `say` takes a turn, `heard`
// shows the last request, `history` reads the thread, and `rollback` cuts it and moves the chat to
// the resulting session. The tests cover forks, rollbacks, histories brought in, goals and the
// list of commands. The order of the steps matters, as each builds on the thread the last one
// left.
vi.setConfig({ testTimeout: 180_000 });

/**
 * A scripted reply in which the model itself calls the tool that marks the goal as complete.
 */
const completesGoal: Reply = { tools: [{ name: 'update_goal', args: { status: 'complete' } }] };
const goalTurn = { goal: { op: 'set' } } as const;

async function openChat(test: TestContext, files?: Record<string, string>) {
  const chat = await openShellChat(test, codex, { files });
  const { adapter, deps, model, target } = chat;
  // Keeps texts of a single word. Whatever else is in a request, such as longer instructions,
  // drops out, so the tests speak in single words where they compare.
  const words = (texts: string[]) => texts.filter((text) => /^\w+$/.test(text));
  return {
    ...chat,
    /** Gives the turn's position. */
    async say(text: string, request = {}): Promise<string> {
      // The answer is the question in capitals, so ['one', 'ONE'] reads as a full turn.
      model.reply(text.toUpperCase());
      const turn = await chat.turn(text, request);
      expect(turn.of('error')).toEqual([]);
      return turn.of('harness_head').at(-1)!.head;
    },
    // The last request ends with the question, since its answer came afterwards. That is why the
    // tests add the answer to `heard()` when they compare it with `history()`.
    heard: () => words(model.requests.at(-1)!.body.messages.map(textOf)),
    // The default is read at each call, so it follows the chat to a new session.
    async history(session = chat.state.session) {
      const { items } = await adapter.readHistory!(deps, { ...target(), session });
      // Items without a text, such as calls, become empty and are dropped by `words`.
      return words(items.map((item) => ('text' in item ? item.text : '')));
    },
    // A given `turns` replaces the 1, as `cut` is spread last.
    async rollback(cut: { drop?: string; keep?: string; turns?: number }) {
      const result = await adapter.rollback!(deps, { ...target(), turns: 1, ...cut });
      chat.state.session = result.session;
      return result;
    },
    goalOp: async (op: 'get' | 'pause' | 'clear') => (await adapter.goalOp!(deps, { ...target(), op })).goal,
  };
}

it('forks into a thread that another chat can use at once', async (test) => {
  const { adapter, deps, target, state, say, heard, history, processes } = await openChat(test);
  const head = await say('one');
  await say('two');
  const source = state.session;
  // Taken before the forks, to show below that they end none of the processes the chat already
  // had.
  const before = await processes();
  const fork = (cut: object) => adapter.fork!(deps, { ...target(), session: source, ...cut });
  // One position is malformed and the other lies past the two turns there are; both fail with the
  // same message.
  for (const cut of [{ head: 'a/b' }, { atTurn: 3 }]) await expect(fork(cut)).rejects.toThrow('找不到这一轮的位置');
  state.session = (await fork({ head })).session;
  expect(await processes()).toEqual(expect.arrayContaining(before));
  // Another `sid` makes this a second chat, which can use the fork only if no process still keeps
  // it locked.
  await say('other', { sid: 'second chat' });
  expect(heard()).toEqual(['one', 'ONE', 'other']);
  expect(await history()).toEqual(['one', 'ONE', 'other', 'OTHER']);
  // Counting one turn cuts at the same place as the position of "one" did above.
  expect(await history((await fork({ atTurn: 1 })).session)).toEqual(['one', 'ONE']);
  expect(await history(source)).toEqual(['one', 'ONE', 'two', 'TWO']);
});

it('rolls back in place again and again, and keeps a copy for the undo', async (test) => {
  const { state, say, heard, history, rollback } = await openChat(test);
  await say('one');
  const session = state.session;
  // The argument is evaluated first, so "two" is said before the rollback starts. The same session
  // id shows that the thread was cut in place.
  expect((await rollback({ drop: await say('two') })).session).toBe(session);
  const keep = await say('three');
  await say('four');
  const { former } = await rollback({ keep });
  // Nothing follows "three" any more, so there is no turn to drop.
  await expect(rollback({ keep })).rejects.toThrow('找不到这一轮的位置');
  await say('five');
  expect(heard()).toEqual(['one', 'ONE', 'three', 'THREE', 'five']);
  expect(await history()).toEqual([...heard(), 'FIVE']);
  // Of "one", "three" and "five" the last two go.
  await rollback({ turns: 2 });
  expect(await history()).toEqual(['one', 'ONE']);
  // `former` was copied before "four" was cut, so it still has that turn, while the later "five"
  // is not in it.
  await say('undone', { session: former });
  expect(heard()).toEqual(['one', 'ONE', 'three', 'THREE', 'four', 'FOUR', 'undone']);
});

it('goes on from a history that was brought in, also after an addition, a rollback and a compaction', async (test) => {
  const { adapter, deps, model, root, target, state, say, heard, history, rollback } = await openChat(test);
  const items: HistoryItem[] = [
    { kind: 'user', text: 'tide' },
    { kind: 'call', id: 'toolu_1', tool: 'Bash', shell: { command: 'cat a', cwd: root } },
    { kind: 'result', id: 'toolu_1', text: 'high' },
    { kind: 'assistant', text: 'TIDE' },
  ];
  const bring = (more: HistoryItem[]) => adapter.injectHistory!(deps, { ...target(), items: more });
  state.session = (await bring(items)).session;
  await say('one');
  // "cat a" is two words and would not show in `heard()`, so the raw request is searched.
  expect(JSON.stringify(model.requests[0]!.body.messages)).toContain('cat a');
  // With its processes stopped, the chat has to load the thread anew before the next addition.
  await adapter.stopAll!();
  expect(await bring([{ kind: 'user', text: 'elsewhere' }])).toMatchObject({ mode: 'inject', lines: 1 });
  await rollback({ drop: await say('two') });
  await say('three');
  // "high" is the result of the call that was brought in; "two" has gone with the rollback.
  expect(heard()).toEqual(['tide', 'high', 'TIDE', 'one', 'ONE', 'elsewhere', 'three']);
  expect(await history()).toEqual([...heard(), 'THREE']);
  model.reply('Summary');
  await adapter.compact!(deps, { ...target(), text: '', cfg: {}, trust: 'trusted' }, {}, () => {});
  expect((await adapter.readHistory!(deps, target())).meta.compactions).toBe(1);
  // After the compaction the history that is read back has only the user's messages.
  expect(await history()).toEqual(['tide', 'one', 'elsewhere', 'three']);
});

it('forks and rolls back inside a history that was brought in', async (test) => {
  const { adapter, deps, target, state, say, heard, history, rollback } = await openChat(test);
  // Gives a, A, b, B, c, C: three turns that Codex never ran itself.
  const items = ['a', 'b', 'c'].flatMap((text): HistoryItem[] => [
    { kind: 'user', text },
    { kind: 'assistant', text: text.toUpperCase() },
  ]);
  state.session = (await adapter.injectHistory!(deps, { ...target(), items })).session;
  await say('one');
  const { session } = await adapter.fork!(deps, { ...target(), atTurn: 1 });
  // Drops "one" and the brought-in "c", so the cut falls inside the part that was brought in.
  await rollback({ turns: 2 });
  expect(await history()).toEqual(['a', 'A', 'b', 'B']);
  // Only "a" and "b" are left. Dropping both leaves no thread, which an empty session stands for.
  expect(await rollback({ turns: 2 })).toEqual({ session: '' });
  // The fork was made before the rollbacks and is not touched by them.
  await say('other', { session });
  expect(heard()).toEqual(['a', 'A', 'other']);
});

it('runs a goal only once the plan level is left, and takes back all of its turns at once', async (test) => {
  const { adapter, deps, model, state, target, turn, say, history, rollback, goalOp } = await openChat(test);
  state.level = 'plan';
  const keep = await say('one');
  // At the plan level the turn fails, and no goal may be left behind.
  expect([(await turn('Tidy up', goalTurn)).result.failed, await goalOp('get')]).toEqual([true, null]);
  state.level = 'manual';
  // Three replies for one goal: text, the call that completes it, and the closing text. They must
  // reach the chat as one run with a single `done`.
  model.reply('Begun', completesGoal, 'Finished');
  const run = await turn('Tidy up', goalTurn);
  expect([run.said(), run.of('done').length]).toEqual(['BegunFinished', 1]);
  expect(await goalOp('get')).toMatchObject({ objective: 'Tidy up', status: 'complete' });
  expect((await adapter.readHistory!(deps, target())).items[2]).toMatchObject({
    text: expect.stringMatching(/^User set the goal: "Tidy up"/),
  });
  // `drop` is the run's last position and `keep` the turn before the goal, so all turns between
  // them have to go as well.
  await rollback({ keep, drop: run.of('harness_head').at(-1)!.head });
  expect(await history()).toEqual(['one', 'ONE']);
  expect([await goalOp('clear'), await goalOp('get')]).toEqual([null, null]);
});

it('sets nothing to work when it touches a goal that was cut off while active', async (test) => {
  const { adapter, deps, model, target, send, say, rollback, goalOp } = await openChat(test);
  await say('one');
  const drop = await say('two');
  // The reply never ends, so the goal is still active when the processes are stopped.
  model.reply({ text: 'Working', end: 'stall' });
  const run = send('Tidy up', goalTurn);
  await until(run.said);
  await adapter.stopAll!();
  await run.ended;
  expect(await goalOp('get')).toMatchObject({ status: 'active' });
  await rollback({ drop });
  // The three requests are "one", "two" and the stalled turn. A fourth would mean that reading the
  // goal or rolling back had set it to work again.
  expect([(await goalOp('get'))?.status, model.requests.length]).toEqual(['paused', 3]);
  const session = crypto.randomUUID();
  await expect(adapter.goalOp!(deps, { ...target(), session, op: 'pause' })).rejects.toThrow('找不到这段会话');
});

it('lists the goal command and the skills, with and without a running process', async (test) => {
  // A pair of path and content, as `Object.fromEntries` needs it.
  const skill = (name: string) => [
    `project/.agents/skills/${name}/SKILL.md`,
    `---\nname: ${name}\ndescription: D\n---\n`,
  ];
  const { adapter, deps, target, say } = await openChat(test, Object.fromEntries(['tides', 'goal'].map(skill)));
  // The first pass runs before any turn, the second after one has started a process; the list must
  // be the same.
  for (const prepare of [() => {}, () => say('one')]) {
    await prepare();
    const list = await adapter.commands!({ ...deps, ...target() });
    // The match also fixes the length: the skill that is named "goal" must not appear beside the
    // command of that name.
    expect(list.filter(({ name }) => ['goal', 'tides'].includes(name))).toMatchObject([
      { name: 'goal', kind: 'cmd' },
      { name: 'tides', src: 'project', invoke: '$tides' },
    ]);
    expect(await adapter.login!({ ...deps, ...target() })).toEqual({ id: 'codex', state: 'gateway' });
  }
});
