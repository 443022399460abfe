/*
 * Runs a bot against a fake world, with the model's replies scripted in order, and checks what it
 * does and tells while nobody watches. Many tests begin with startPostman, which gives a bot a
 * mail connector, sends it a first message and hands back the list of mails tried. The others
 * start a process of their own and move the world's clock until a routine is due. The world is
 * built anew before each test, and settle has to follow each message or leap of the clock before
 * anything is looked at.
 */
import { fauxAssistantMessage } from '@earendil-works/pi-ai';
import type { BotListEntry, HostSnapshot } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { Computer, McpPort } from '../ports/index.ts';
import { calls, createWorld, newBot, says, settle, type World } from './fake-world.ts';

const MINUTE = 60_000;

beforeEach(() => setLang('en'));

let world: World;
beforeEach(() => {
  world = createWorld();
});

/**
 * Holds just the machine's description and the bot's folders. The cast hides the rest of the
 * interface, so a test whose bot runs commands or touches files needs more here.
 */
const computer = {
  info: async () => ({ name: 'Desk', os: 'linux', arch: 'x64', caps: {} }),
  fs: { roots: async (bot: string) => ({ own: `/bots/${bot}`, shared: '/bots/shared', windows: false }) },
} as unknown as Computer;

/**
 * One and the same reply stands for the first try and for the repeat, so both calls carry equal
 * arguments.
 */
const toAnn = calls('mcp__mail__send', { to: ['ann@x.example'], subject: 'Hi', body: 'Hello' });

/** A bot that may do all by itself, with a connector for mail. */
async function startPostman(replies: Parameters<World['start']>[0] & object, act: () => Promise<unknown>) {
  const sent: unknown[] = [];
  const mcp = {
    tools: async () => [
      {
        ...{ name: 'mcp__mail__send', server: 'mail', tool: 'send', description: '' },
        inputSchema: {},
        readOnly: false,
      },
    ],
    // Skips the first four parameters and keeps the fifth. It is noted before act runs, so a call
    // that fails or hangs counts as sent too.
    async call(...[, , , , args]: Parameters<McpPort['call']>) {
      sent.push(args);
      return act();
    },
    endTurn: async () => {},
  } as McpPort;
  // The caller's options come last and win over these, which is how a test brings in its own
  // replies or presence.
  const process = await world.start({
    ...{ toolset: undefined, gateway: undefined, computer: () => computer, mcp },
    ...replies,
  });
  const { bot, config } = (await process.ask('bots.create', {
    name: 'Ada',
    config: { permissions: 'bypass' },
  })) as BotListEntry;
  // This message uses up the first scripted reply. Tests about routines therefore begin their
  // replies with a plain "Hello".
  await process.ask('chat.send', { chatId: config!.primaryChat!, text: 'Write to Ann' });
  await settle();
  return {
    ...process,
    sent,
    mcp,
    botId: bot.id,
    chatId: config!.primaryChat!,
    pending: async () => ((await process.ask('host.snapshot')) as HostSnapshot).pending,
  };
}

// The columns are title, extra fields of the error, expected number of calls and expected cards.
// Both rows fail with the same message; with unsure set the mail is tried once and a card waits,
// without it the mail is tried twice and no card is left.
it.each([
  ['asks before it sends a mail again that may have gone out', { unsure: true }, 1, [{ card: { tags: ['again'] } }]],
  ['tries again by itself what its connector has refused', {}, 2, []],
])('%s', async (_, failure, times, cards) => {
  const act = async () => Promise.reject(Object.assign(new Error('Request timed out'), failure));
  const { sent, pending, ask, botId } = await startPostman({ replies: [toAnn, toAnn, says('Done')] }, act);
  expect(sent).toHaveLength(times);
  const { items } = await ask('activity.list', { botId });
  expect(items.filter((event) => (event as { unsure?: true }).unsure)).toHaveLength(cards.length);
  // An array here must match in length as well, so the row with no cards also proves that nothing
  // is pending.
  expect(await pending()).toMatchObject(
    cards.map(({ card }) => ({ card: { tags: expect.arrayContaining(card.tags) } })),
  );
});

it('asks before it sends a mail again on whose way out it was stopped', async () => {
  const replies = [toAnn, toAnn, says('Done')];
  // The connector's promise never settles, so the call is still open when the chat is stopped. The
  // second toAnn is the model's repeat after "Go on", and it has to end in a card, with sent
  // staying at one.
  const { sent, ask, chatId, pending } = await startPostman({ replies }, () => new Promise(() => {}));
  await ask('chat.stop', { chatId });
  await settle();
  await ask('chat.send', { chatId, text: 'Go on' });
  await settle();
  expect(sent).toHaveLength(1);
  expect(await pending()).toMatchObject([{ card: { tags: expect.arrayContaining(['again']) } }]);
});

it('knows of a mail that went out while everything was stopped', async () => {
  // Keeps the mail under way until after stopAll. Resolving it earlier would test an ordinary
  // success instead.
  const sending = Promise.withResolvers<object>();
  const { ask, faux } = await startPostman({ replies: [toAnn] }, () => sending.promise);
  await ask('host.stopAll');
  sending.resolve({ content: [], isError: false });
  await settle();
  const heard: string[] = [];
  // Has to be in place before resumeAll, as the resumed run asks the model straight away. The
  // function notes the last message the model is given, where the outcome of the mail must stand.
  faux.setResponses([
    ({ messages }) => {
      heard.push(JSON.stringify(messages.at(-1)));
      return says('It is sent.');
    },
  ]);
  await ask('host.resumeAll');
  await settle();
  expect(heard).toEqual([expect.stringContaining('had succeeded')]);
});

it('goes on after some minutes without a line, where it has acted and nobody is there', async () => {
  // Fakes just the timeouts and the date and leaves other timers real. The clean-up is registered
  // at once, so real timers come back even when the test fails.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const offline = fauxAssistantMessage('', { stopReason: 'error', errorMessage: 'fetch failed' });
  // After the mail, nine calls in a row fail as if offline and the tenth answers. The run must
  // outlast all nine within the 15 minutes that pass below.
  const replies = [toAnn, ...Array(9).fill(offline), says('It is sent.')];
  const presence = { online: () => false, idleMs: () => 0, onChange: () => () => {} };
  const { ask, chatId } = await startPostman({ replies, presence }, async () => ({ content: [], isError: false }));
  await vi.advanceTimersByTimeAsync(15 * MINUTE);
  await settle();
  const { events } = await ask('chats.tail', { chatId });
  expect(events.at(-1)).toMatchObject({ t: 'run', status: 'done' });
});

it('no longer uses a connector that its owner takes away while it works', async () => {
  // Holds back the model's first reply, so that the change of config falls between the question to
  // the model and its call of the mail tool.
  const thought = Promise.withResolvers<typeof toAnn>();
  const { sent, ask, botId } = await startPostman({ replies: [() => thought.promise, says('Done')] }, async () => ({}));
  await ask('bots.config.set', { id: botId, patch: { tools: { mcp: 'none' } } });
  thought.resolve(toAnn);
  await settle();
  expect(sent).toEqual([]);
});

it.each([
  ['nothing', fauxAssistantMessage(''), 'The model returned nothing. Try again, or choose another model'],
  [
    'half an answer',
    fauxAssistantMessage('I have read two', { stopReason: 'length' }),
    expect.stringContaining('limit'),
  ],
])('never tells as a success that the model gave %s', async (_, reply, error) => {
  // Twenty equal replies, so that a retry meets the same failure and not the end of the script.
  const process = await world.start({ replies: Array(20).fill(reply) });
  const { botId, chatId } = await newBot(process);
  const spec = { kind: 'once', at: world.clock.now() + MINUTE } as const;
  await process.ask('routines.create', { botId, name: 'Mail', prompt: 'Read my mail', spec });
  // Six hours in 72 steps of five minutes. Settling after each step lets a retry that was planned
  // in one step fall due in a later one.
  for (let minutes = 0; minutes < 6 * 60; minutes += 5) {
    world.clock.advance(5 * MINUTE);
    await settle();
  }
  const { events } = await process.ask('chats.tail', { chatId });
  // Exactly one event may stand in the chat, so several attempts must still end in a single card.
  expect(events).toMatchObject([{ card: { kind: 'routine', status: 'error', error } }]);
});

const quietly = calls('routine_no_update');
it.each([
  ['what a routine has done', quietly, async () => ({ content: [], isError: false }), 'Hi'],
  [
    'what it may have done',
    quietly,
    async () => Promise.reject(Object.assign(new Error('Timed out'), { unsure: true })),
    'Hi · Outcome uncertain',
  ],
  [
    'what its result leaves out',
    calls('routine_report', { summary: 'I did nothing' }),
    async () => ({ content: [], isError: false }),
    'Hi',
  ],
])('tells %s and was to be kept from its owner', async (_, result, act, subject) => {
  // In order: the answer to the first message, then the routine's mail, its closing tool call and
  // its last words.
  const replies = [says('Hello'), toAnn, result, says('Done')];
  const { ask, chatId, botId } = await startPostman({ replies }, act);
  const spec = { kind: 'once', at: world.clock.now() + MINUTE } as const;
  await ask('routines.create', { botId, name: 'Mail', prompt: 'Read my mail', spec });
  world.clock.advance(5 * MINUTE);
  await settle();
  const { events } = await ask('chats.tail', { chatId });
  // The quote or backtick after the subject marks the end of the entry. Without it, the rows that
  // expect "Hi" would also accept "Hi · Outcome uncertain".
  expect(JSON.stringify(events.at(-1))).toMatch(new RegExp(`mail · send · ann@x.example · ${subject}["\`]`));
});

it('tells once of each place in the library that a routine has changed without a word of it', async () => {
  // Two different cards are deleted, yet the report must name the place and tool once, as a single
  // "tea · delete_card".
  const deletes = ['a', 'b'].map((card) => calls('delete_card', { card }));
  const process = await world.start({ replies: [...deletes, says('No news')] });
  const { botId, chatId } = await newBot(process);
  const spec = { kind: 'once', at: world.clock.now() + MINUTE } as const;
  await process.ask('routines.create', { botId, name: 'Mail', prompt: 'Read my mail', spec });
  world.clock.advance(5 * MINUTE);
  await settle();
  const { events } = await process.ask('chats.tail', { chatId });
  expect(events).toMatchObject([{ card: { kind: 'routine', summary: 'No news', acted: ['tea · delete_card'] } }]);
});

it('tells its owner once that a routine without news has not reached its connector', async () => {
  const quiet = [calls('routine_no_update'), says('Done')];
  // Each of the two runs takes one quiet pair, the tool call and the closing words.
  const replies = [says('Hello'), ...quiet, ...quiet];
  const { ask, chatId, botId, mcp } = await startPostman({ replies }, async () => ({}));
  // Set after the start, on the very object the host was given, and before the routine exists, so
  // both runs find the connector out of reach.
  mcp.unreached = async () => ['mail'];
  const spec = { kind: 'every', minutes: 60 } as const;
  await ask('routines.create', { botId, name: 'Mail', prompt: 'Read my mail', spec });
  for (let hour = 0; hour < 2; hour++) {
    world.clock.advance(61 * MINUTE);
    await settle();
  }
  const { events } = await ask('chats.tail', { chatId });
  // Keeps the summaries of routine cards and drops other lines. A routine card without a summary
  // would stay as undefined and fail the comparison.
  const told = events.flatMap((line) => (line.t === 'card' && line.card.kind === 'routine' ? line.card.summary : []));
  expect(told).toEqual([expect.stringContaining('can’t be reached')]);
});

it('tells of what an owner has heard last in the chat of a routine, not of what was handed in before', async () => {
  const report = calls('routine_report', { summary: 'Ben is asked' });
  const replies = [says('Hello'), report, says('Done'), says('Ben has ordered it')];
  const { ask, chatId, botId } = await startPostman({ replies }, async () => ({}));
  const spec = { kind: 'once', at: world.clock.now() + MINUTE } as const;
  const { id } = await ask('routines.create', { botId, name: 'Tea', prompt: 'Order tea', spec });
  world.clock.advance(5 * MINUTE);
  await settle();
  // The routine's run has a chat of its own, and the owner's "And?" must go there for the last
  // reply to count as news of the routine.
  const run = (await ask('routines.list')).find((one) => one.id === id)?.runs[0];
  await ask('chat.send', { chatId: run!.chatId, text: 'And?' });
  await settle();
  const { events } = await ask('chats.tail', { chatId });
  const told = events.flatMap((line) => (line.t === 'card' && line.card.kind === 'routine' ? line.card.summary : []));
  expect(told).toEqual(['Ben is asked', 'Ben has ordered it']);
});

it('no longer waits, after the computer has slept, for an answer whose time is over', async () => {
  const process = await world.start({ replies: [calls('ask_owner'), says('Nobody came.')] });
  const { botId } = await newBot(process);
  await process.ask('routines.create', { botId, name: 'Mail', prompt: 'x', spec: { kind: 'every', minutes: 60 } });
  world.clock.advance(60 * MINUTE);
  await settle();
  // Timers stand still meanwhile.
  world.clock.set(world.clock.now() + 40 * MINUTE);
  // The jump by set moved the timers along with it, so none fell due by that. This minute lets
  // them run, and the run must then end although its own wait has not elapsed on them.
  world.clock.advance(MINUTE);
  await settle();
  const [routine] = await process.ask('routines.list');
  expect(routine?.runs).toMatchObject([{ status: 'ok' }]);
});
