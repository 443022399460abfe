/*
 * Runs the real bot host against a world in memory and checks what clients, the disk and the
 * outside see of it. The world's disk and clock outlive a process, so a crash is played by letting
 * one process die and starting another on the same world. The model's replies are scripted in
 * order, and time moves when a test advances the clock. After such a step, `settle` gives the
 * pending work its turns before the test looks at the chat's lines or the snapshot.
 */
import type { FauxResponseStep } from '@earendil-works/pi-ai';
import { type BotListEntry, type BotMessage, botMethodRights, type HostSnapshot } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it, vi } from 'vitest';
import { addLiveText } from '../lines/index.ts';
import type { Gateway } from '../ports/index.ts';
import { calls, createWorld, linesOf, newBot, type Process, says, settle, type World } from './fake-world.ts';

beforeEach(() => setLang('en'));

let world: World;
// A new world for each test, so that no files, mails or faults set by one test reach the next.
beforeEach(() => {
  world = createWorld();
});

const snapshotOf = ({ ask }: Process) => ask('host.snapshot') as Promise<HostSnapshot>;
/**
 * Throws if no card is pending, so a test that uses it also proves that there is one.
 */
const cardOf = async (process: Process) => (await snapshotOf(process)).pending[0]!.card;

it('turns a message into an answer, which the clients see as it grows', async () => {
  const process = await world.start({ replies: [says('It is green.')] });
  const { chatId } = await newBot(process);
  await process.ask('chat.send', { chatId, text: 'Which tea is this?' });
  await settle();
  expect(await linesOf(process, chatId)).toEqual(['user Which tea is this?', 'text It is green.', 'run done']);
  // The streamed pieces have to add up to exactly the stored answer, with nothing doubled or lost.
  const streamed = process.events.flatMap((event) => (event.t === 'delta' ? event.text : []));
  expect(streamed.join('')).toBe('It is green.');
  const { chats, bots, pending } = await snapshotOf(process);
  expect(chats).toMatchObject([{ title: 'Tea', preview: 'It is green.' }]);
  expect(bots).toMatchObject([{ mine: true, state: { runs: 0 } }]);
  expect(pending).toEqual([]);
});

it('takes streamed words back when their reply breaks off and comes anew', async () => {
  // Sends its words and then ends with an error, so the client has already seen 'It is' when the
  // second reply begins.
  const broken = { ...says('It is'), stopReason: 'error', errorMessage: 'terminated' } as const;
  const process = await world.start({ replies: [broken, says('It is green.')] });
  const { chatId } = await newBot(process);
  await process.ask('chat.send', { chatId, text: 'Which tea is this?' });
  // This looks again and again for up to three real seconds, because `settle` gives no more than
  // sixty turns of the event loop.
  await vi.waitFor(async () => expect(await linesOf(process, chatId)).toContain('text It is green.'), 3000);
  const messages: BotMessage[] = [];
  // Plays the events back as a client would. Without `drop` the half sentence would stay in front
  // of the new one.
  for (const event of process.events) if (event.t === 'delta') addLiveText(messages, event.text, event.at, event.drop);
  expect(messages).toMatchObject([{ text: 'It is green.' }]);
});

/**
 * Lets the call through whatever the judge says, but asks it first, so that its model call takes
 * place.
 */
const judging: Gateway = async (_call, { judge }) => ({ verdict: 'allow', why: (await judge('risk')).outcome });

it('counts the judge of its calls and the title of its chat among the costs of a bot', async () => {
  const process = await world.start({
    replies: [calls('delete_card', { card: 'a' }), says('Done.')],
    opinion: '{"decision":"pass"}',
    gateway: () => judging,
  });
  const { botId, chatId } = await newBot(process);
  await process.ask('chat.send', { chatId, text: 'Delete the card' });
  await settle();
  expect(world.deleted).toEqual(['a']);
  // Two replies in the chat, one judgement and one title make 4.
  expect(await process.ask('usage.get')).toMatchObject({ byBot: { [botId]: { today: { calls: 4 } } } });
});

it('passes nothing that is said to a model on this computer on to a provider', async () => {
  // The type is written out because a reply below uses `process` inside its own initializer. That
  // reply runs after `botId` is set, when the model is asked for the second time.
  const process: Process = await world.start({
    replies: [
      calls('delete_card', { card: 'a' }),
      async () => {
        // For its next chats.
        await process.ask('bots.config.set', { id: botId, patch: { model: { provider: 'faux', model: 'faux' } } });
        return says('Done.');
      },
    ],
    provider: 'local',
    gateway: () => judging,
  });
  const { botId, chatId } = await newBot(process);
  await process.ask('chat.send', { chatId, text: 'Delete the card' });
  await settle();
  // The judge of the call, and the chat's title.
  expect(world.askedBeside).toEqual(['local', 'local']);
});

it('waits for the owner, also over a crash, and acts once', async () => {
  const before = await world.start({ replies: [calls('send_mail', { to: 'eve' })] });
  const { chatId } = await newBot(before);
  await before.ask('chat.send', { chatId, text: 'Write to Eve' });
  await settle();
  world.clock.advance(5000);
  expect(await cardOf(before)).toMatchObject({ kind: 'approval', title: 'Send a mail?' });
  expect(before.host.summary()).toMatchObject({ pending: 1, running: 0 });
  // From here on the old process can neither write nor act, and its timers do nothing, while the
  // disk keeps what was written so far.
  before.die();

  // There is no second tool call among these replies: the mail that goes out below comes from the
  // call that the first process stored.
  const after = await world.start({ replies: [says('Done.')] });
  const { id: cardId } = await cardOf(after);
  const answer = { cardId, choice: 'once' };
  // Both answers are sent before either is back. One wins and the other learns that it came too
  // late, so the mail goes out once.
  const answers = await Promise.all([after.ask('cards.answer', answer), after.ask('cards.answer', answer)]);
  expect(answers).toEqual([{ ok: true }, { ok: false, why: 'answered' }]);
  await settle();
  expect(world.mails).toEqual(['eve']);
  expect((await linesOf(after, chatId)).slice(-2)).toEqual(['text Done.', 'run done']);
  expect((await snapshotOf(after)).pending).toEqual([]);
});

it('stops everything, restarts included, and goes on where it was', async () => {
  // This reply never comes, which leaves the run in the middle of its model call when everything
  // is stopped.
  const before = await world.start({ replies: [() => new Promise(() => {})] });
  const { botId, chatId } = await newBot(before);
  const spec = { kind: 'every', minutes: 60 } as const;
  const routine = await before.ask('routines.create', { botId, name: 'Mail', prompt: 'Read my mail', spec });
  await before.ask('chat.send', { chatId, text: 'Think' });
  await settle();
  await before.host.stopAll();
  await settle();
  before.die();

  const after = await world.start({ replies: [says('Thought.')] });
  // An hourly routine would have come due three times by now. Its list of runs has to stay empty
  // nevertheless.
  world.clock.advance(3 * 60 * 60_000);
  await settle();
  expect(await snapshotOf(after)).toMatchObject({
    host: 'stopped-all',
    bots: [{ state: { phrase: 'paused' } }],
    routines: [{ paused: { why: 'stop-all' }, runs: [] }],
  });
  await after.host.resumeAll();
  await settle();
  expect((await linesOf(after, chatId)).slice(-2)).toEqual(['text Thought.', 'run done']);
  const [resumed] = await after.ask('routines.list');
  expect(resumed?.paused).toBeUndefined();
  // The next run is counted from the moment of going on, a full hour ahead, and the missed ones
  // are not made up for.
  expect(resumed?.next).toBe(world.clock.now() + 60 * 60_000);
  expect(routine.next).toBeLessThan(world.clock.now());
});

it('does not let a quit wait for a model that thinks for long, and asks it again afterwards', async () => {
  const before = await world.start({ replies: [() => new Promise(() => {})] });
  const { chatId } = await newBot(before);
  await before.ask('chat.send', { chatId, text: 'Think' });
  await settle();
  // Not awaited yet: quitting may wait on the world's clock, which stands still until the test
  // advances it.
  const quit = before.host.quit();
  await settle();
  world.clock.advance(5000);
  await quit;
  before.die();
  // The question is not sent again by the test, so this answer shows that the new process took up
  // the unfinished run itself.
  const after = await world.start({ replies: [says('I think.')] });
  await settle();
  expect((await linesOf(after, chatId)).slice(-2)).toEqual(['text I think.', 'run done']);
});

it('keeps a message out of the chat that the disk has no room for, and works on afterwards', async () => {
  const process = await world.start({ replies: [says('Hello.')] });
  const { chatId } = await newBot(process);
  // Every write fails from here on, so the message can't be stored and its sender has to be told.
  world.fill(true);
  const sent = await process.answer('chat.send', { chatId, text: 'Hi' });
  expect(sent).toMatchObject({ ok: false, error: { message: expect.stringContaining('No space left on the disk') } });
  await settle();
  world.fill(false);
  await process.ask('chat.send', { chatId, text: 'Hi again' });
  await settle();
  // The one scripted reply went to the second message, which shows that the refused one never
  // reached the model.
  expect(await linesOf(process, chatId)).toEqual(['user Hi again', 'text Hello.', 'run done']);
});

it('adds to the chat what the disk refused of it, so that the owner can go on with a stopped run', async () => {
  const process = await world.start({ replies: [() => new Promise(() => {}), says('I think.')] });
  const { chatId } = await newBot(process);
  const { runId } = await process.ask('chat.send', { chatId, text: 'Think' });
  await settle();
  // Full before the stop, so that the line about the interrupted run can't be written when it
  // falls due.
  world.fill(true);
  await process.host.stopAll();
  await settle();
  world.fill(false);
  // With room again, time has to pass before the missing line is tried anew.
  world.clock.advance(60_000);
  await settle();
  expect(await linesOf(process, chatId)).toEqual(['user Think', 'run interrupted']);
  await process.host.resumeAll();
  // `answer` hands back a refusal where `ask` would throw, so what counts here is the chat's lines
  // below.
  await process.answer('chat.resume', { chatId, runId });
  await settle();
  expect((await linesOf(process, chatId)).slice(-2)).toEqual(['text I think.', 'run done']);
});

it('says in the chat that there is no model', async () => {
  const process = await world.start();
  const { chatId } = await newBot(process);
  // With null the world's `resolve` finds no model. This is set after the start, so the bot and
  // its chat exist already.
  process.faux.getModel = (() => null) as never;
  await process.ask('chat.send', { chatId, text: 'Hi' });
  await settle();
  expect(await linesOf(process, chatId)).toEqual([
    'user Hi',
    'run failed',
    expect.stringContaining('error No model available yet'),
  ]);
});

it('begins nothing after a stop, and tells of what has ended since with the next message', async () => {
  // The reply looks into the messages that it was given, and so tells whether the command's output
  // reached the model.
  const heard: FauxResponseStep = (context) => says(`Heard: ${JSON.stringify(context.messages).includes('Built.')}`);
  const process = await world.start({ replies: [says('Started.'), heard] });
  const { botId, chatId } = await newBot(process);
  const { runId } = await process.ask('chat.send', { chatId, text: 'Build it' });
  await settle();
  await process.ask('chat.stop', { chatId });
  // The key names the bot, the chat and the run that began the command, which is how its output
  // finds the way back.
  process.host.jobDone(`bot:${botId}:${chatId}#${runId}`, 'npm run build', 'Built.');
  await settle();
  // Still the end of the first run, so the output alone has started nothing in the stopped chat.
  expect((await linesOf(process, chatId)).at(-1)).toBe('run done');
  await process.ask('chat.send', { chatId, text: 'And?' });
  await settle();
  expect((await linesOf(process, chatId)).slice(-3)).toEqual(['user And?', 'text Heard: true', 'run done']);
});

it('goes on with the output of a background command, though the application died before', async () => {
  const before = await world.start({ replies: [says('Started.')] });
  const { botId, chatId } = await newBot(before);
  const { runId } = await before.ask('chat.send', { chatId, text: 'Build it' });
  await settle();
  // Stopped first, so that the output has to wait instead of being taken by a run at once.
  await before.host.stopAll();
  before.host.jobDone(`bot:${botId}:${chatId}#${runId}`, 'npm run build', 'Built.');
  await settle();
  before.die();

  const after = await world.start();
  // As soon as a run has taken it.
  world.dieAt('/inbox');
  await after.host.resumeAll();
  await settle();

  const last = await world.start({ replies: [says('It is built.')] });
  await settle();
  const lines = await linesOf(last, chatId);
  // Exactly one such line: the crash has neither lost the output nor put it into the chat twice.
  expect(lines.filter((line) => line.includes('⟦External content·npm run build⟧'))).toHaveLength(1);
  expect(lines.slice(-2)).toEqual(['text It is built.', 'run done']);
});

it('proposes a routine, remembers, and makes another bot, each as far as its owner wants', async () => {
  const when = { kind: 'daily', time: '09:00' };
  const replies = [
    calls('memory_write', { text: 'Likes green tea' }),
    calls('bot_create', { name: 'Eve', instructions: 'Sort the mail' }),
    calls('propose_routine', { name: 'Mail', prompt: 'Read the mail', when }),
    says('Agreed.'),
  ];
  // The undefined values are spread over the fake tools and gateway and take them away, as the
  // tools called above are not among the fake ones.
  const process = await world.start({ replies, toolset: undefined, gateway: undefined });
  const { botId, chatId } = await newBot(process);
  await process.ask('bots.config.set', { id: botId, patch: { permissions: 'bypass' } });
  await process.ask('chat.send', { chatId, text: 'Help me with my mail' });
  await settle();
  expect(await process.ask('memory.get', { botId })).toMatchObject({
    entries: [{ text: 'Likes green tea', by: 'bot' }],
  });
  expect((await snapshotOf(process)).bots.map(({ bot }) => bot.name)).toEqual(['Ada', 'Eve']);
  const card = await cardOf(process);
  expect(card).toMatchObject({ kind: 'routine-proposal', draft: { name: 'Mail' } });
  // The bot has bypass permissions, yet its proposal creates nothing until the owner answers the
  // card.
  expect(await process.ask('routines.list')).toEqual([]);
  await process.ask('cards.answer', { cardId: card.id, choice: 'create' });
  await settle();
  expect(await process.ask('routines.list')).toMatchObject([{ name: 'Mail', botId, enabled: true }]);
  expect((await linesOf(process, chatId)).slice(-2)).toEqual(['text Agreed.', 'run done']);
});

it('refuses whatever makes no sense, without failing', async () => {
  const process = await world.start();
  const { botId, chatId } = await newBot(process);
  // The last one has real ids with senseless values around them, so it gets past a check of the
  // ids and deeper into the handlers.
  const junk = [undefined, null, 'x', [], 5, { id: 7, botId, chatId, entries: [null], patch: { spec: 3 }, text: {} }];
  // Among these are the calls that would stop the host or take away the bot and chat that the
  // others are tried on.
  const left = ['host.stopAll', 'host.resumeAll', 'bots.remove', 'chats.remove', 'files.list', 'files.read'];
  // `toString` is a name that plain objects inherit, so a careless lookup would find a function
  // for it.
  for (const method of [...Object.keys(botMethodRights).filter((name) => !left.includes(name)), 'toString', undefined])
    for (const params of junk) {
      const response = await process.answer(method as string, params);
      // The method and its params stand in the list so that a failure shows which call it was.
      expect([method, params, response.ok || response.error.code]).not.toContain('internal');
    }
  // The world attaches `wc:1` alone, so this client is unknown to the host.
  expect(await process.host.handle('wc:2', { method: 'host.hello' })).toMatchObject({
    error: { code: 'invalid', message: 'client not attached' },
  });
});

it('remembers what was said after the library’s disk was away as an answer came', async () => {
  // Takes the library's disk away at the moment of the answer, when the question is stored but the
  // reply is not.
  const away = () => {
    world.unplug(true);
    return says('It is green.');
  };
  const process = await world.start({ replies: [away, says('It is hot.')] });
  const { chatId } = await newBot(process);
  await process.ask('chat.send', { chatId, text: 'Which tea is this?' });
  await settle();
  world.unplug(false);
  // Gives the host time to try again what it could not write while the disk was away.
  world.clock.advance(20_000);
  await settle();
  await process.ask('chat.send', { chatId, text: 'And how warm?' });
  await settle();
  process.die();
  const later = await world.start();
  await settle();
  expect(await linesOf(later, chatId)).toEqual([
    ...['user Which tea is this?', 'text It is green.', 'run done'],
    ...['user And how warm?', 'text It is hot.', 'run done'],
  ]);
  const stored = [...world.disk.files].filter(([path]) => path.endsWith(`${chatId}/transcript`));
  // Looks at the disk itself, as the right order in memory would not prove it there. JSON escapes
  // line breaks, so `.*` can span the whole transcript.
  expect(JSON.stringify(stored)).toMatch(/It is green\..*And how warm\?.*It is hot\./);
});

it('leaves out only the bot whose settings can’t be read, and replaces nothing of them', async () => {
  const before = await world.start();
  const { botId } = await newBot(before);
  const { bot: other } = (await before.ask('bots.create', { name: 'Eve' })) as BotListEntry;
  await before.ask('bots.config.set', { id: botId, patch: { permissions: 'bypass' } });
  before.die();
  const namesIn = async (process: Process) => (await snapshotOf(process)).bots.map(({ bot }) => bot.name);
  world.spoil(`/config/${botId}`);
  // The comparison is exact: the other bot is there, and the one with unreadable settings is not
  // shown with defaults instead.
  expect(await namesIn(await world.start())).toEqual([other.name]);
  world.spoil('');
  const { bots } = await snapshotOf(await world.start());
  // The value from before the fault is still there, so the start in between has not written over
  // it.
  expect(bots.find(({ bot }) => bot.id === botId)).toMatchObject({ config: { permissions: 'bypass' } });
});

it('says that the bots could not start, instead of showing none, and tries again by itself', async () => {
  const before = await world.start();
  const { botId } = await newBot(before);
  before.die();
  // Unlike a single bot's settings, this keeps the whole library from starting.
  world.spoil('/inbox');
  const process = await world.start();
  expect(await process.answer('host.snapshot')).toMatchObject({ error: { code: 'offline' } });
  world.clock.advance(60_000);
  await settle();
  // One notice, although the client has already been told by the error above.
  expect(world.notices).toMatchObject([{ kind: 'problem', title: 'The bots of this computer did not start' }]);
  world.spoil('');
  // Nobody asks for a new start; the passing time alone brings it about.
  world.clock.advance(60_000);
  await settle();
  expect((await snapshotOf(process)).bots).toMatchObject([{ bot: { id: botId } }]);
});

it('lets no bot work after a restart that was told to stop while the disk was full', async () => {
  const before = await world.start();
  await newBot(before);
  world.fill(true);
  // This has to go through even though nothing can be stored. The stop reaches the disk later,
  // once there is room and time has passed.
  await before.host.stopAll();
  world.fill(false);
  world.clock.advance(60_000);
  await settle();
  before.die();
  expect(await snapshotOf(await world.start())).toMatchObject({ host: 'stopped-all' });
});

it('lets no bot work while nobody can read whether they were told to stop, and says so', async () => {
  const before = await world.start();
  await newBot(before);
  await before.host.stopAll();
  before.die();
  // Reading the stored stop fails now. Not knowing counts as stopped, since bots that begin
  // wrongly could not take back what they did.
  world.spoil('stopped');
  const process = await world.start();
  await settle();
  expect(await snapshotOf(process)).toMatchObject({ host: 'stopped-all' });
  // The owner is told, because otherwise the pause would look like one that somebody had asked
  // for.
  expect(world.notices).toMatchObject([{ kind: 'problem', title: 'All bots are paused for now' }]);
});
