/*
 * Plays whole runs on an in-memory disk, vault and clock, and checks what reached the tool, the
 * model and the chat. createBot gives createBotRuns a scripted model, a gateway that the test
 * decides for, and a tool that notes its calls; the object it returns holds these notes and the
 * switches a test may turn between two steps. The done of a start also resolves when the run
 * pauses on a card, and an accepted answer brings a done of its own. A crash is played by leaving
 * one bot hanging and creating another on the same disk. The queue, the call ids and the judge are
 * tested without a bot.
 */
import type { AgentTool, StreamFn } from '@earendil-works/pi-agent-core';
import { createAssistantMessageEventStream } from '@earendil-works/pi-ai';
import type { BotCard, BotChatCard, BotConfig, BotRun, NewBotLine } from '@lumivane/core/bots';
import { expect, it } from 'vitest';
import type { PermAction } from '../../guard/index.ts';
import { type AssistantMessage, type Message, textOf } from '../../messages/index.ts';
import { withUniqueCallIds } from '../../turn/index.ts';
import { readMemoryFile } from '../files/index.ts';
import { createMemoryDisk, createMemoryPorts, createMemoryVault } from '../in-memory/index.ts';
import type { BotPorts, Gateway, GatewayDecision } from '../ports/index.ts';
import { holdsCards, toolResult } from './history.ts';
import { createBotRuns, type OwnerAnswer, type RunRequest } from './index.ts';
import { type JudgeRequest, judgeApproval } from './judge.ts';
import { createRunQueue } from './queue.ts';

/**
 * Promise callbacks that are already due, and those they lead to, run before setImmediate fires.
 * So work that waits for nothing else is through by then.
 */
const settle = () => new Promise<void>((done) => setImmediate(done));

const bot = { id: 'b_one', name: 'One', instructions: 'Help.' } as BotCard;
const config = { botId: 'b_one', model: { provider: 'p', model: 'm' }, permissions: 'auto' } as BotConfig;

/**
 * A call without an id takes its tool's name as id, which is why tests look for the callId 'act'.
 */
type Reply = { text: string } | { calls: [name: string, args: object, id?: string][] };

/** A bot whose model gives these replies, with a tool `act` that the gateway decides on. */
function createBot(
  replies: Reply[],
  decide: (args: Record<string, unknown>) => Partial<GatewayDecision> = () => ({}),
  disk = createMemoryDisk(),
) {
  // One entry for each request to the model, with the texts of its messages apart from the
  // system's. The last entry is thus what the model heard most recently.
  const heard: string[][] = [];
  const acted: unknown[] = [];
  const lines: NewBotLine[] = [];
  const stream: StreamFn = (_model, { messages }) => {
    heard.push((messages as Message[]).filter(({ role }) => role !== 'system').map((message) => textOf(message)));
    // Takes the replies off the caller's array. Once they are used up the model says 'end', so a
    // test needn't script the last turn.
    const reply = replies.shift() ?? { text: 'end' };
    const events = createAssistantMessageEventStream();
    const content =
      'text' in reply
        ? [{ type: 'text' as const, text: reply.text }]
        : reply.calls.map(([name, args, id = name]) => ({
            type: 'toolCall' as const,
            id,
            name,
            arguments: { ...args },
          }));
    const message = { role: 'assistant', content, stopReason: 'text' in reply ? 'stop' : 'toolUse', timestamp: 1 };
    events.push({ type: 'done', reason: 'stop', message: message as unknown as AssistantMessage });
    return events;
  };
  const models = {
    pick: () => null,
    // An empty model name resolves to null, which lets a test start a run that has no model.
    resolve: async ({ model }: { model: string }) => (model ? { id: 'm', provider: 'p' } : null),
    effort: () => 'off',
    streamFn: stream,
    isSubscription: () => false,
  } as unknown as BotPorts['models'];
  const ports = createMemoryPorts({ disk, models });
  // Opened on the disk that was passed in, so that a second bot finds what the first has stored.
  const store = createMemoryVault(disk.open(), 'v');
  const card: BotChatCard = {
    kind: 'approval',
    id: 'c1',
    title: '',
    detail: '',
    status: 'pending',
    choices: ['once', 'deny'],
  };
  // Allows unless decide says otherwise. The card is always handed along, and matters where a test
  // changes the verdict to ask.
  const gateway: Gateway = async ({ args }) =>
    ({ verdict: 'allow', why: 'test', card, ...decide(args) }) as GatewayDecision;
  const tool = (name: string, execute: (args: unknown) => unknown) =>
    ({
      name,
      label: name,
      description: name,
      parameters: { type: 'object' },
      execute: async (_id: string, args: unknown) => execute(args),
    }) as unknown as AgentTool;
  const said = (text: string, details = {}) => ({ content: [{ type: 'text', text }], details });
  const memory = { text: '' };
  // The call is noted before acting is awaited, so it counts as begun even if acting never
  // resolves. one is declared further down, which is fine because it is first read when the tool
  // runs.
  const act = tool('act', async (args) => {
    acted.push(args);
    await one.acting();
    return said('acted');
  });
  // offers, around and memory are read anew whenever the toolset is asked for or a call is
  // described, so a test can change them between the card and its answer.
  const offers = { act: true };
  const around = { text: '', change: '' };

  const runs = createBotRuns({
    ports,
    store,
    limits: () => ({ approvalExpiryMin: 30, routine: { maxRunsPerHour: 12, failStreakPause: 3, minEveryMin: 15 } }),
    botOf: () => ({ bot, config }),
    guard: 'off',
    toolset: async () => ({
      systemPrompt: '',
      memories: { own: readMemoryFile(memory.text, bot.id) },
      tools: [
        ...(offers.act ? [act] : []),
        tool('ask_screen', () => said('', { pause: { kind: 'computer', why: 'login', task: 't', screenId: 's' } })),
      ],
      retired: offers.act ? [] : [act],
      // The key is the arguments as JSON, so a call without arguments has the key '{}'. For a name
      // other than these two there is no record, as for a call that nobody can judge.
      recordOf: (name, args) =>
        name === 'act' || name === 'ask_screen'
          ? ({
              tool: name,
              effect: name === 'act' ? 'write_workspace' : 'internal',
              family: 'f',
              key: JSON.stringify(args),
              ...(around.text && { around: around.text, seen: { element: { around } } }),
            } as unknown as PermAction)
          : undefined,
    }),
    decide: gateway,
    rules: async () => ({ book: { v: 1, ask: [], allow: [], updated: 0 } }),
    // The line is noted before seen hears of it, and emit waits for nothing that seen returns.
    async emit(_bot, _chat, line) {
      lines.push(line);
      one.seen(line);
      return true;
    },
    delta() {},
    draft: async () => 'd',
    propose: async () => ({ text: '' }),
  });
  const start = (request: Partial<RunRequest> = {}) =>
    runs.start({ bot, config, chatId: 'c', trigger: 'owner', text: 'Hi', ...request });
  const answer = (runId: string, choice: string, more: Partial<OwnerAnswer> = {}) =>
    runs.answer({ runId, cardId: 'c1', choice, by: 'local', ...more });
  const one = {
    runs,
    store,
    clock: ports.clock,
    memory,
    offers,
    around,
    heard,
    acted,
    lines,
    start,
    answer,
    // Hooks that do nothing until a test replaces them. They are looked up on one at each call, so
    // replacing them after the start still works.
    seen: (_line: NewBotLine): unknown => null,
    acting: async (): Promise<unknown> => null,
  };
  return one;
}

it('carries out only what was allowed, once, and asks no more after the first card', async () => {
  // Both calls have the id 'act', so an answer matched by the model's id alone would fit the
  // second as well.
  const both: Reply = {
    calls: [
      ['act', { n: 1 }],
      ['act', { n: 2 }, 'act'],
    ],
  };
  // The gateway would allow the second call, yet it isn't carried out: what follows a card in the
  // same reply is turned down.
  const one = createBot([both, { text: 'done' }], ({ n }) => (n === 1 ? { verdict: 'ask' } : {}));
  const { runId, done } = await one.start();
  expect(await done).toMatchObject({ status: 'paused' });
  expect(one.acted).toEqual([]);

  // Both answers are sent before either is settled; one may win, and the other has to hear that
  // the card is answered.
  const [first, second] = await Promise.all([one.answer(runId, 'once'), one.answer(runId, 'once')]);
  expect([first.ok, second]).toEqual([true, { ok: false, why: 'answered' }]);
  expect(await (first.ok && first.done)).toMatchObject({ status: 'done', text: 'done' });
  expect(one.acted).toEqual([{ n: 1 }]);
  expect(one.heard.at(-1)?.slice(-2)).toEqual(['acted', expect.stringContaining('没有执行')]);
});

it.each(['conversation', 'intent', 'audit'])('acts only once the %s is on the disk', async (what) => {
  const play = async (reachDisk: () => Promise<void>) => {
    const one = createBot([{ calls: [['act', {}]] }]);
    const { runs, effects, audit } = one.store;
    // Holds back just the writes that are meant, and lets the others through at once, so that each
    // case tests one write alone.
    const slow =
      <Item, Result>(write: (item: Item) => Promise<Result>, isMeant: (item: Item) => boolean) =>
      async (item: Item) => {
        if (isMeant(item)) await reachDisk();
        return write(item);
      };
    // The put that counts is the one whose conversation ends with the assistant's message, the one
    // that asks for the call.
    if (what === 'conversation')
      runs.put = slow(runs.put, ({ checkpoint }) => checkpoint?.messages.at(-1)?.role === 'assistant');
    if (what === 'intent') effects.append = slow(effects.append, ({ k }) => k === 'intent');
    if (what === 'audit') audit.append = slow(audit.append, ({ k }) => k === 'call');
    return { one, ...(await one.start()) };
  };

  // reached tells that the write has begun, and written lets it end. Between the two the tool must
  // not have run.
  const reached = Promise.withResolvers<void>();
  const written = Promise.withResolvers<void>();
  const waiting = await play(() => {
    reached.resolve();
    return written.promise;
  });
  await reached.promise;
  // Gives a run that didn't wait for the write the time to act, without which the next check would
  // prove nothing.
  await settle();
  expect(waiting.one.acted).toEqual([]);
  written.resolve();
  await waiting.done;
  expect(waiting.one.acted).toEqual([{}]);

  // The audit says so itself, and stops nobody.
  if (what === 'audit') return;
  const failing = await play(() => Promise.reject(new Error('No space left')));
  await failing.done;
  expect(failing.one.acted).toEqual([]);
  const records = await failing.one.store.effects.list();
  // A refused intent leaves no record. If the conversation is refused, the intent is there,
  // followed by an outcome that isn't ok.
  expect(records.map((record) => (record.k === 'intent' ? 'intent' : record.ok))).toEqual(
    what === 'intent' ? [] : ['intent', false],
  );
});

it('does nothing a second time when the record of its acts is gone after a crash', async () => {
  const disk = createMemoryDisk();
  const ask = () => ({ verdict: 'ask' }) as const;
  const first = createBot([{ calls: [['act', {}]] }], ask, disk);
  const { runId, done } = await first.start();
  await done;
  // Resolves once the tool has begun. acting then hangs for good, so the first bot stops in the
  // middle of its act, as in a crash.
  const begun = new Promise<void>((resolve) => {
    first.acting = () => {
      resolve();
      return new Promise(() => {});
    };
  });
  await first.answer(runId, 'once');
  await begun;

  const second = createBot([], ask, disk);
  // The run has noted that something was recorded, so an empty list counts as an unreadable ledger
  // and not as proof that nothing was done. The doubt then comes from the call without a result in
  // the conversation.
  second.store.effects.list = async () => [];
  expect(await second.runs.recover()).toMatchObject([{ card: { kind: 'uncertain', tool: 'act' } }]);
  // The run waits for its owner's word on the card, so it may not be offered as one to resume.
  expect([await second.runs.resumable(), second.acted]).toEqual([[], []]);
  const record = await second.store.audit.list({ runId });
  expect(record).toContainEqual(expect.objectContaining({ callId: 'act', phase: 'outcome', unsure: true }));
});

it('doubts an act no longer that its owner has allowed since', async () => {
  const one = createBot([{ calls: [['act', {}]] }, { text: 'done' }], () => ({ verdict: 'ask' }));
  const grants = { chatId: 'c', grants: [], okHosts: [], taint: [], at: 1 };
  // '{}' is the key of the call below, so allowing it clears that doubt. 'another' belongs to no
  // call here and has to stay.
  await one.store.grants.put({ ...grants, doubtful: ['{}', 'another'] });
  const { runId, done } = await one.start();
  await done;
  const result = await one.answer(runId, 'once');
  await (result.ok && result.done);
  expect(await one.store.grants.get('c')).toMatchObject({ doubtful: ['another'] });
});

it('tells a bot that has waited overnight which day it is, and what its owner has put right in its memory', async () => {
  const one = createBot([{ calls: [['act', {}]] }, { text: 'done' }], () => ({ verdict: 'ask' }));
  one.memory.text = '- [m1 owner] Lives in Tea Street\n- [m2 owner] Likes tea';
  const { runId, done } = await one.start();
  await done;
  // Changed while the run waits. Only m1 differs from what the bot knew, so m2 must not be told
  // again.
  one.memory.text = one.memory.text.replace('Tea Street', 'Rose Lane');
  one.clock.advance(24 * 60 * 60_000);
  const result = await one.answer(runId, 'deny');
  await (result.ok && result.done);
  const news = one.heard.at(-1)?.at(-1);
  // The s flag lets the dot cross line breaks, as the date and the memory may stand on different
  // lines of one message.
  expect(news).toMatch(/今天是 \d{4}-\d\d-\d\d.*\[m1\] Lives in Rose Lane/s);
  expect(news).not.toContain('Likes tea');
});

it.each([
  ['€49', 1, 'acted'],
  ['€4,900', 0, '€49 → €4,900'],
])('presses what was allowed at €49 while %s stands beside it', async (now, times, told) => {
  const one = createBot([{ calls: [['act', {}]] }], () => ({ verdict: 'ask' }));
  one.around.text = '€49';
  const { runId, done } = await one.start();
  await done;
  // change is the same in both rows, so it is the text beside the button that decides whether the
  // allowed press still holds.
  Object.assign(one.around, { text: now, change: '€49 → €4,900' });
  const result = await one.answer(runId, 'once');
  await (result.ok && result.done);
  expect(one.acted).toHaveLength(times);
  expect(one.heard.at(-1)?.at(-1)).toContain(told);
});

it('takes an answer that comes as soon as the card is seen', async () => {
  const one = createBot([{ calls: [['act', { n: 1 }]] }], () => ({ verdict: 'ask' }));
  const answered = new Promise((resolve) => {
    // Answers from within emit, at the moment the card is shown and before the run has heard back
    // from emit.
    one.seen = (line) => line.t === 'card' && resolve(one.answer(line.runId ?? '', 'once'));
  });
  await one.start();
  expect(await answered).toMatchObject({ ok: true });
});

it('does what was allowed also by a tool that is no longer offered', async () => {
  const one = createBot([{ calls: [['act', { n: 1 }]] }], () => ({ verdict: 'ask' }));
  const { runId, done } = await one.start();
  await done;
  // Moves act from tools to retired, where the allowed call still has to find it.
  one.offers.act = false;
  const result = await one.answer(runId, 'once');
  await (result.ok && result.done);
  expect(one.acted).toEqual([{ n: 1 }]);
});

it('lets a refused family stay refused, and forgets no call that nobody can judge', async () => {
  // The second reply calls a tool that is neither offered nor described by recordOf. The run has
  // to get past it and end as done, with the refused family 'f' still in denied.
  const one = createBot([{ calls: [['act', {}]] }, { calls: [['nobody_knows', {}]] }], () => ({ verdict: 'ask' }));
  const { runId, done } = await one.start();
  await done;
  const result = await one.answer(runId, 'deny');
  expect(await (result.ok && result.done)).toMatchObject({ status: 'done' });
  expect((await one.store.runs.get(runId))?.run.denied).toEqual(['f']);
  expect(one.acted).toEqual([]);
});

it('ends the wait of a run that nobody watches, but not while a person has the screen', async () => {
  const one = createBot([{ calls: [['ask_screen', {}]] }]);
  const { runId, done } = await one.start({ trigger: 'routine' });
  await done;
  const pause = async () => (await one.store.runs.get(runId))?.run.pause;
  const { cardId = '', expiresAt = 0 } = (await pause()) ?? {};
  // The 30 minutes are approvalExpiryMin from the limits above.
  expect(expiresAt - one.clock.now()).toBe(30 * 60_000);

  // Once kept, the wait outlasts its limit: 31 minutes later expire finds nothing to end. rearm
  // then sets a new limit, counted from the present.
  expect(await one.runs.keep(runId, cardId)).toBe(true);
  one.clock.advance(31 * 60_000);
  expect(await one.runs.expire(runId)).toBeUndefined();
  expect(await one.runs.rearm(runId, cardId)).toBe(true);
  expect((await pause())?.expiresAt).toBeGreaterThan(one.clock.now());

  // Ten minutes are enough to pass the new limit, so it is shorter than the first one.
  one.clock.advance(10 * 60_000);
  expect(await one.runs.answer({ runId, cardId, choice: 'done', by: 'local' })).toEqual({ ok: false, why: 'expired' });
  // The late answer is refused, but the run goes on by itself and tells the model that time ran
  // out. Nothing is returned to wait for, hence settle.
  await settle();
  expect(one.heard.at(-1)?.at(-1)).toContain('没有在期限内');
  expect(one.lines).toContainEqual(expect.objectContaining({ t: 'card_update', cardId, patch: { status: 'expired' } }));
});

it('says why a run could not begin, and keeps what it was told', async () => {
  const one = createBot([]);
  const { done } = await one.start({ config: { ...config, model: { provider: '', model: '' } } });
  expect(await done).toMatchObject({ status: 'failed', reason: 'no-model' });
  // The run failed before the model was asked, and the owner's words are in the stored
  // conversation all the same.
  expect((await one.store.chats.transcript('b_one', 'c'))?.map((message) => textOf(message))).toEqual(['Hi']);
});

it('lets one run of a chat work at a time, the owner’s first', async () => {
  const queue = createRunQueue();
  const order: string[] = [];
  const enter = (id: string, chatId: string, origin: string) =>
    queue.enter({ id, chatId, origin } as BotRun).then((release) => {
      order.push(id);
      return release;
    });
  const first = await enter('a', 'one', 'routine');
  // Not awaited: b and c wait behind a in the same chat, and awaiting them here would hang the
  // test. d is in another chat and enters at once.
  void enter('b', 'one', 'routine');
  void enter('c', 'one', 'owner');
  await enter('d', 'two', 'routine');
  expect(order).toEqual(['a', 'd']);
  queue.drop('b');
  first();
  // A second release by the same run must change nothing: c has the chat now, and running still
  // lists it.
  first();
  await settle();
  expect([order.at(-1), queue.running()]).toEqual(['c', ['d', 'c']]);
});

it('gives each call an id of its own, also where the server counts anew or sends none', async () => {
  // The first time, c0 is kept, the empty id and the second c0 are replaced by n1 and n2, and c1
  // by n3 because it was taken from the start. The second time c0 is taken too, so all four are
  // replaced, by n4 to n7.
  const content = ['c0', '', 'c0', 'c1'].map((id) => ({ type: 'toolCall', id, name: 'act', arguments: {} }));
  let count = 0;
  const stream = withUniqueCallIds(
    () => {
      const events = createAssistantMessageEventStream();
      events.push({ type: 'done', reason: 'toolUse', message: { content } as unknown as AssistantMessage });
      return events;
    },
    new Set(['c1']),
    () => `n${++count}`,
  );
  const context = { messages: [] } as never;
  const ids = async () =>
    (await (await stream({} as never, context)).result()).content.map((block) => 'id' in block && block.id);
  expect([...(await ids()), ...(await ids())]).toEqual([
    'c0',
    'call_n1',
    'call_n2',
    'call_n3',
    'call_n4',
    'call_n5',
    'call_n6',
    'call_n7',
  ]);
});

it('knows that a conversation holds cards, also those that the bot has made itself', () => {
  // The result is empty, so the name of the tool alone decides.
  const holds = (name: string) => holdsCards([toolResult({ id: 'c', name }, '', false)]);
  const names = ['app_state', 'app_read_cards', 'app_add_cards', 'app_update_card'];
  expect(names.filter(holds)).toEqual(names.slice(1));
});

const request: JudgeRequest = {
  facts: { tool: 'act' } as PermAction,
  args: {},
  ownerSaid: [],
  duty: '',
  rules: { always_ask: [], allow: [] },
  why: 'risk',
  unattended: false,
  taint: [],
};

// The answer has to be JSON with a known decision; a code fence around it is accepted, words
// before it aren't. Whatever can't be read this way becomes ask, so a muddled answer goes to the
// owner.
it.each([
  ['{"decision": "pass", "reason": " fits "}', { decision: 'pass', outcome: 'pass', reason: 'fits' }],
  ['```json\n{"decision": "ask"}\n```', { decision: 'ask', outcome: 'ask' }],
  ['Sure: {"decision": "pass"}', { decision: 'ask', outcome: 'invalid' }],
  ['{"decision": "allow"}', { decision: 'ask', outcome: 'invalid' }],
])('takes %j for the judge’s word', async (text, verdict) => {
  const complete = async () => ({ text, stopReason: 'stop' }) as const;
  expect(await judgeApproval(request, { complete, after: () => () => {} })).toEqual(verdict);
});

it('asks the owner when the judge is late, fails, or can’t see everything', async () => {
  const late = {
    complete: () => new Promise<never>(() => {}),
    after(_ms: number, act: () => void) {
      // Fires the time limit at once, while complete never settles, so the test needn't wait for
      // real time to pass.
      act();
      return () => {};
    },
  };
  expect(await judgeApproval(request, late)).toEqual({ decision: 'ask', outcome: 'timeout' });
  const failing = { complete: () => Promise.reject(new Error()), after: () => () => {} };
  expect(await judgeApproval(request, failing)).toEqual({ decision: 'ask', outcome: 'error' });
  // complete would reject here as well, so getting too-long and not error shows that the length is
  // checked first.
  const long = { ...request, args: { text: 'x'.repeat(9000) } };
  expect(await judgeApproval(long, failing)).toEqual({ decision: 'ask', outcome: 'too-long' });
});

it('shows no call that the model wrote into its text by mistake', async () => {
  // The first reply is neither shown nor taken as the end: the model is asked again, calls act
  // properly, and only its last text reaches the chat.
  const one = createBot([{ text: '<tool_call>{"name": "act"}' }, { calls: [['act', {}]] }, { text: 'done' }]);
  await (await one.start()).done;
  expect(one.lines.flatMap((line) => (line.t === 'text' ? line.text : []))).toEqual(['done']);
});
