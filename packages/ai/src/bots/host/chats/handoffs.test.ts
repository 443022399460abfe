/*
 * Tests how bots hand tasks to each other and get the results back, in a fake world where scripted
 * replies stand for the model. createTeam makes the world, its process and the bots; a test then
 * writes to a chat, lets everything settle and compares chat lines and the host's snapshot. The
 * replies depend on what a bot reads and not on the number of calls, which lets the same script
 * run across stops and restarts. For those tests, tend answers cards and resumes interrupted runs,
 * and judge then checks that tasks and answers match.
 */
import { type FauxResponseStep, fauxAssistantMessage } from '@earendil-works/pi-ai';
import type { BotListEntry, HostSnapshot } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import { type Message, textOf } from '../../../messages/index.ts';
import type { Gateway } from '../../ports/index.ts';
import { calls, createWorld, linesOf, type Process, says, settle } from '../fake-world.ts';

// The expected lines below are the English texts, and the language is shared state of the i18n
// module.
beforeEach(() => setLang('en'));

/**
 * Gets the last message, all messages joined, and the bot's name as its prompt gives it.
 */
type Reply = (last: string, all: string, name: string) => ReturnType<typeof says>;

/** Each bot answers by what it reads, so that it can be asked at any point, and again. */
const model =
  (reply: Reply): FauxResponseStep =>
  ({ messages }) => {
    const said = (messages as Message[]).map((message) => textOf(message));
    // Without a match the name is empty, and the branches for a certain bot do not apply.
    const name = /You are "(\w+)"/.exec(said.join())?.[1] ?? '';
    return reply(said.at(-1) ?? '', said.join('\n'), name);
  };

/** Who keeps something in mind asks first. */
const gateway: Gateway = async ({ tool, callId }) =>
  tool === 'memory_write'
    ? {
        verdict: 'ask',
        why: 'test',
        card: {
          kind: 'approval',
          id: `c${callId}`,
          status: 'pending',
          title: '',
          detail: '',
          choices: ['once', 'deny'],
        },
      }
    : { verdict: 'allow', why: 'test' };

async function createTeam(reply: Reply, names: string[]) {
  const world = createWorld();
  // 200 equal steps. Since each works out its reply from the messages, it does not matter which
  // bot's run takes which step.
  const replies = Array.from({ length: 200 }, () => model(reply));
  // Bound to the world and not to one process, so that a test can start again on what a dead
  // process has left.
  const start = () => world.start({ replies, toolset: undefined, gateway: () => gateway });
  const process = await start();
  const chats: Record<string, string> = {};
  const ids: Record<string, string> = {};
  for (const name of names) {
    const { bot, config } = (await process.ask('bots.create', { name })) as BotListEntry;
    chats[name] = config!.primaryChat!;
    ids[name] = bot.id;
  }
  return { world, start, process, chats, ids };
}

const hand = (bot: string, text: string) => calls('bot_send', { bot, text });
/**
 * Counts lines and not occurrences: a line that holds the words twice counts once.
 */
const count = (lines: string[], words: string) => lines.filter((line) => line.includes(words)).length;
const snapshot = ({ ask }: Process) => ask('host.snapshot') as Promise<HostSnapshot>;

/** Ada asks Ben, who asks Cleo. */
const relay: Reply = (last, _all, name) => {
  // Follow it from the middle: "Weather?" makes Ada ask Ben, "Find the weather" makes Ben ask
  // Cleo, and Cleo says "Clouds." That result makes Ben say "It will rain.", which goes back to
  // Ada, who ends with "Rain, says Ben."
  if (last.includes('"Ben" is done') || last.includes('Result handed back by "Ben"')) return says('Rain, says Ben.');
  if (last.includes('Result handed back by "Cleo"')) return says('It will rain.');
  if (name === 'Ada' && last.includes('Weather?')) return hand('Ben', 'Find the weather');
  if (name === 'Ben' && last.includes('Find the weather')) return hand('Cleo', 'Look outside');
  if (name === 'Cleo') return says('Clouds.');
  // Reached after a bot_send call, when the last message is the tool's answer. It ends the turn,
  // as sendToBot tells the model to do.
  return says('I have asked.');
};

it('hands a task on and back, and each asks but once', async () => {
  const { process, chats } = await createTeam(relay, ['Ada', 'Ben', 'Cleo']);
  await process.ask('chat.send', { chatId: chats.Ada!, text: 'Weather?' });
  await settle();
  const lines = await linesOf(process, chats.Ada!);
  // Answers count as hops too: Ada to Ben is 1, Ben to Cleo 2, Cleo back to Ben 3 and Ben back to
  // Ada 4. Ada's first run ends before the result comes, which then starts a second one.
  expect(lines).toEqual([
    'user Weather?',
    'line Handed to “Ben”',
    'text I have asked.',
    'run done',
    expect.stringMatching(/^user ⟦Result handed back by "Ben" · hop 4⟧\nIt will rain\.\n⟦\/⟧$/),
    'text Rain, says Ben.',
    'run done',
  ]);
  const { chats: all } = await snapshot(process);
  const bens = all.find(({ asker }) => asker?.chatId === chats.Ada);
  expect(bens?.title).toBe('From “Ada”');
  // noteHelpers sets the field to undefined when nobody is at work, so an empty list would fail
  // here.
  expect(all.every(({ helpers }) => helpers === undefined)).toBe(true);
});

it('goes on by itself with a new task where its owner has stopped an earlier one', async () => {
  const reply: Reply = (last, _all, name) => {
    if (name === 'Ada') return last.includes('Build it') ? hand('Ben', 'Build') : says('Fine.');
    return says(last.includes('Built.') ? 'It is built.' : 'It is building.');
  };
  const { process, chats, ids } = await createTeam(reply, ['Ada', 'Ben']);
  const build = async () => {
    await process.ask('chat.send', { chatId: chats.Ada!, text: 'Build it' });
    await settle();
  };
  await build();
  // Ben's chat is found by who asked. The second build lands in it as well, since handoffChat
  // takes up a chat for the same asker that is not archived.
  const chatId = (await snapshot(process)).chats.find(({ asker }) => asker?.chatId === chats.Ada)!.id;
  await process.ask('chat.stop', { chatId });
  await build();
  // The finished job reaches Ben's chat with nobody writing there. The earlier stop must not keep
  // this result from starting a run.
  process.host.jobDone(`bot:${ids.Ben}:${chatId}`, 'npm run build', 'Built.');
  await settle();
  expect((await linesOf(process, chatId)).slice(-2)).toEqual(['text It is built.', 'run done']);
});

/** What must hold once everything has been seen to: each task that was handed over has had its one answer. */
async function judge(process: Process): Promise<string[]> {
  const { chats, pending } = await snapshot(process);
  const faults: string[] = [];
  const linesIn = async (chatId: string) => linesOf(process, chatId);
  for (const { id, asker, helpers } of chats) {
    if (helpers) faults.push(`${id} still waits for others`);
    if (!asker) continue;
    // A handed task shows as a marked line in the chat of the bot that does it, its answer as one
    // in the chat that asked. The two numbers have to be equal.
    const tasks = count(await linesIn(id), '⟦From Bot');
    // Counted in the joined text, by occurrence. A search without a match gives null, hence the
    // empty list.
    const answers = (await linesIn(asker.chatId)).join().match(/⟦Result handed back/g) ?? [];
    if (tasks > 1) faults.push('a task was handed over twice');
    if (tasks !== answers.length) faults.push(`${tasks} tasks and ${answers.length} answers in ${asker.chatId}`);
  }
  if (pending.length > 0) faults.push('a card waits');
  if (process.host.summary().open > 0) faults.push('a run has not ended');
  return faults;
}

/** Answers what waits, and goes on with what was interrupted. */
async function tend(process: Process): Promise<void> {
  const { pending, chats } = await snapshot(process);
  for (const { card } of pending) await process.answer('cards.answer', { cardId: card.id, choice: 'continue' });
  for (const { id: chatId } of chats) {
    const { events } = await process.ask('chats.tail', { chatId });
    // Later entries replace earlier ones for the same run, which leaves its last status: a run
    // that was interrupted and then done is not resumed.
    const runs = new Map(events.flatMap((line) => (line.t === 'run' ? [[line.runId, line.status]] : [])));
    for (const [runId = '', status] of runs)
      if (status === 'interrupted') await process.answer('chat.resume', { chatId, runId });
  }
  await settle();
}

it('answers each handed task once, wherever the application dies', async () => {
  async function play(deadly: number): Promise<{ faults: string[]; writes: number }> {
    const { world, start, process: first, chats } = await createTeam(relay, ['Ada', 'Ben', 'Cleo']);
    // The writes that created the team are taken off, so that deadly counts from the message on.
    const before = world.writes();
    world.dieAt('', deadly);
    // Not awaited, because a process that dies on the way may never answer.
    void first.answer('chat.send', { chatId: chats.Ada, text: 'Weather?' });
    await settle();
    await settle();
    const writes = world.writes() - before;
    // The new process sees nothing but what the world kept; with no death the first one is judged.
    const process = first.isDead() ? await start() : first;
    // A resumed run can set another bot going, whose run then needs tending in its turn, so one
    // round may not be enough.
    for (let round = 0; round < 4; round++) await tend(process);
    return { faults: await judge(process), writes };
  }
  // The run with 0 shows that the relay works undisturbed and tells how many writes it makes. With
  // 30 writes, the loop below would play it 30 more times and die at each of them once.
  const { faults, writes } = await play(0);
  expect(faults).toEqual([]);
  // The position stands beside the faults so that a failure shows at which write the process died.
  for (let at = 1; at <= writes; at++) expect([at, (await play(at)).faults]).toEqual([at, []]);
});

it('gives one answer after all bots were stopped, the application restarted and all resumed', async () => {
  let writes = 1;
  for (let at = 1; at <= writes; at++) {
    const { world, start, process: first, chats } = await createTeam(relay, ['Ada', 'Ben', 'Cleo']);
    const before = world.writes();
    void first.answer('chat.send', { chatId: chats.Ada, text: 'Weather?' });
    // Lets the event loop turn until the wanted number of writes is reached. The relay has to make
    // at least that many, or this would wait until the test times out.
    while (world.writes() - before < at) await new Promise((resolve) => setImmediate(resolve));
    // The stop has to settle before the application quits, so that the restart finds stopped runs
    // and not ones cut off midway.
    await first.host.stopAll();
    await settle();
    await first.host.quit();
    first.die();
    const process = await start();
    await settle();
    await process.host.resumeAll();
    for (let round = 0; round < 2; round++) await tend(process);
    expect([at, await judge(process)]).toEqual([at, []]);
    // judge compares tasks with answers; this adds that Ada has told the owner the outcome exactly
    // once.
    expect([at, count(await linesOf(process, chats.Ada!), 'text Rain')]).toEqual([at, 1]);
    // Set after the first pass, so the stop is tried after each of the writes 1 to 60.
    writes = at === 1 ? 60 : writes;
  }
});

it('stops all that came out of a chat, and only that', async () => {
  // Cleo wants to remember something first, for which the gateway asks, so her run waits on a
  // card. Once the tool answers "Stored" she goes on as in the relay.
  const waiting: Reply = (last, all, name) =>
    name === 'Cleo' && !last.includes('Stored') ? calls('memory_write', { text: 'Clouds' }) : relay(last, all, name);
  const { process, chats } = await createTeam(waiting, ['Ada', 'Ben', 'Cleo', 'Dora']);
  await process.ask('chat.send', { chatId: chats.Ada!, text: 'Weather?' });
  await process.ask('chat.send', { chatId: chats.Cleo!, text: 'Remember the clouds' });
  await settle();
  const helpers = async () => (await snapshot(process)).chats.find(({ id }) => id === chats.Ada)?.helpers ?? [];
  // Ben has done his part and waits like Ada, who began.
  const [cleo, ...others] = await helpers();
  expect(others).toEqual([]);
  // One card belongs to the task from Ben, the other to what the owner wrote to Cleo directly.
  expect((await snapshot(process)).pending).toHaveLength(2);

  await process.ask('chat.stop', { chatId: chats.Ada! });
  await settle();
  expect(await helpers()).toEqual([]);
  expect((await linesOf(process, cleo!.chatId)).at(-1)).toBe('run cancelled');
  expect((await linesOf(process, chats.Ada!)).slice(3)).toEqual([
    'run done',
    'line The task stopped at “Cleo”: was stopped',
  ]);
  // The card in Cleo's own chat did not come out of Ada's and must still wait.
  expect((await snapshot(process)).pending.map(({ chatId }) => chatId)).toEqual([chats.Cleo]);
});

it('gives for a task that ended early no answer of an earlier one', async () => {
  const reply: Reply = (last, _all, name) => {
    if (name === 'Ada') return /^(Look|Keep)/.test(last) ? hand('Ben', last) : says('I see.');
    // Ben answers "Look" at once but waits on a card for "Keep". Both tasks share one chat, so
    // "Clouds." is at hand there as a wrong answer to the second.
    return last.includes('Look') ? says('Clouds.') : calls('memory_write', { text: 'Clouds' });
  };
  const { process, chats, ids } = await createTeam(reply, ['Ada', 'Ben']);
  for (const text of ['Look', 'Keep']) {
    await process.ask('chat.send', { chatId: chats.Ada!, text });
    await settle();
  }
  await process.ask('bots.remove', { id: ids.Ben! });
  await settle();
  const answers = (await linesOf(process, chats.Ada!)).filter((line) => line.includes('handed back'));
  // Cuts off the opening and closing marker lines, which leaves the body of each answer.
  expect(answers.map((line) => line.split('\n').slice(1, -1))).toEqual([
    ['Clouds.'],
    ['"Ben" was stopped and did not finish.'],
  ]);
});

it.each([
  [
    'its key is refused',
    fauxAssistantMessage('', { stopReason: 'error', errorMessage: '401 invalid api key' }),
    expect.stringMatching(/^The API key is wrong/),
  ],
  ['nobody allows a step in time', calls('memory_write', { text: 'Clouds' }), expect.stringContaining('your approval')],
  ['it can do it', says('Clouds.'), undefined],
])('says in the chat that asked what became of a task: %s', async (_, answer, why) => {
  const reply: Reply = (last, _all, name) => {
    if (name === 'Ada') return last === 'Look' ? hand('Ben', 'Look outside') : says('I see.');
    return last.includes('Look outside') ? answer : says('I could not keep it.');
  };
  const { world, process, chats } = await createTeam(reply, ['Ada', 'Ben']);
  await process.ask('chat.send', { chatId: chats.Ada!, text: 'Look' });
  await settle();
  // Beyond the time that an approval may wait, so the open card expires. In the other two rows Ben
  // has finished by then.
  world.clock.advance(31 * 60_000);
  await settle();
  const { events } = await process.ask('chats.tail', { chatId: chats.Ada! });
  const back = events.find((line) => line.t === 'user' && line.auto === 'bot');
  expect(back).toMatchObject({ text: expect.stringContaining('handed back by "Ben"') });
  // For a finished task why is undefined and the field must be missing; otherwise it is a list
  // with the one reason.
  expect((back as { unfinished?: string[] }).unfinished).toEqual(why && [why]);
  const ben = (await snapshot(process)).chats.find(({ asker }) => asker);
  expect(ben).toMatchObject({ attention: 'unread', preview: expect.stringMatching(/API key|could not|Clouds/) });
});

it('ends when two bots keep handing everything to each other', async () => {
  // Counts the model's calls and makes each task's text a new one, so that the end does not hang
  // on repeated words.
  let asked = 0;
  const pingPong: Reply = (last, _all, name) => {
    asked++;
    // sendToBot answers with "Not handed over" when a limit is reached. The bot then gives up, and
    // those words in its result make the other one give up too.
    return last.includes('Not handed over') || last.includes('I gave up')
      ? says('I gave up')
      : hand(name === 'Ada' ? 'Ben' : 'Ada', `You do it ${asked}`);
  };
  const { process, chats } = await createTeam(pingPong, ['Ada', 'Ben']);
  await process.ask('chat.send', { chatId: chats.Ada!, text: 'Who does it?' });
  for (let i = 0; i < 10; i++) await settle();
  expect(process.host.summary().open).toBe(0);
  const end = asked;
  await settle();
  // No further call came in the last settle, which shows that the exchange has ended and is not
  // just between two steps.
  expect([end, asked < 100]).toEqual([asked, true]);
});
