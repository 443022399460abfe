/*
 * Lets several bots talk in one chat, with a single model function that speaks for all of them and
 * tells them apart by the name in their prompt. createGroup builds the world, the members and the
 * chat, and talk turns the chat into lines of 'name: text' that can be compared. One message can
 * set off a chain of runs, so settle comes before each look at the chat. The later tests kill the
 * process in the middle and resume on the same world.
 */
import type { FauxResponseStep } from '@earendil-works/pi-ai';
import type { BotListEntry } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import { type Message, textOf } from '../../../messages/index.ts';
import { createWorld, type Process, says, settle } from '../fake-world.ts';

beforeEach(() => setLang('en'));

/**
 * `said` holds the texts of all messages in the request, the newest last.
 */
type Reply = (name: string, said: string[]) => string;

async function createGroup(reply: Reply, names = ['Ada', 'Ben', 'Cleo']) {
  const world = createWorld();
  const model: FauxResponseStep = ({ messages }) => {
    const said = (messages as Message[]).map((message) => textOf(message));
    // Takes the name from words like You are "Ada" in the prompt; without a match it is empty.
    const name = /You are "(\w+)"/.exec(said.join())?.[1] ?? '';
    return says(reply(name, said));
  };
  // More replies than a test uses up, so a chain of calls doesn't end for want of them. Each start
  // gets its own supply.
  const start = () => world.start({ replies: Array.from({ length: 200 }, () => model), toolset: undefined });
  const process = await start();
  const members: string[] = [];
  // One after another, so that `members` has the order of `names`; tests pick members by index.
  for (const name of names) members.push(((await process.ask('bots.create', { name })) as BotListEntry).bot.id);
  const { id: chatId } = await process.ask('groups.create', { members });
  return { world, start, process, members, chatId };
}

/** Who says what, by name. */
async function talk({ ask }: Process, chatId: string): Promise<string[]> {
  const { bots } = await ask('host.snapshot');
  const { events } = await ask('chats.tail', { chatId });
  return events.flatMap((line) => {
    // Lines that no listed bot wrote count as the owner's, and that includes notices from the host
    // itself.
    const name = bots.find(({ bot }) => bot.id === line.bot)?.bot.name;
    return line.t === 'user' || line.t === 'text' || line.t === 'line' ? `${name ?? 'owner'}: ${line.text}` : [];
  });
}

it('gives the word to whoever is addressed, then to whom they call, and tells each what was said', async () => {
  const heard: Record<string, string> = {};
  const { process, chatId } = await createGroup((name, said) => {
    heard[name] = said.join('\n');
    // Ada calls Ben only when the newest message speaks of a plan, which keeps the chain at two
    // turns.
    if (name === 'Ada' && said.at(-1)?.includes('plan')) return 'Two days. @Ben, what will it cost?';
    return name === 'Ben' ? '200 euros' : 'Fine';
  });
  const say = async (text: string) => {
    await process.ask('chat.send', { chatId, text });
    await settle();
  };
  await say('A plan, @ada');
  // Names nobody, so the word goes to Ben, who spoke last.
  await say('Thanks');
  expect(await talk(process, chatId)).toEqual([
    'owner: A plan, @ada',
    'Ada: Two days. @Ben, what will it cost?',
    'Ben: 200 euros',
    'owner: Thanks',
    'Ben: 200 euros',
  ]);
  // Words of another member arrive with a heading that names the speaker, so the model can't take
  // them for its owner's.
  expect(heard.Ben).toContain('⟦"Ada", to the group⟧\nTwo days.');
  expect(heard.Cleo).toBeUndefined();
  await say('@Cleo and you?');
  // Cleo was not asked earlier and still gets what was said before her turn.
  expect(heard.Cleo).toContain('⟦Your owner, to the group⟧\nThanks');
  const { events } = await process.ask('chats.tail', { chatId });
  const called = events.find((line) => line.t === 'text' && line.text === '200 euros')?.runId ?? '';
  expect((await process.host.handle('wc:1', { method: 'host.snapshot' })).ok).toBe(true);
  expect(called).not.toBe('');
});

it('stops members that keep calling on each other, until the owner speaks again', async () => {
  const { process, chatId } = await createGroup((name) => (name === 'Ada' ? 'You, @Ben' : 'No, you, @Ada'));
  await process.ask('chat.send', { chatId, text: '@Ada begin' });
  // Every answer calls the next member, so one settle may not reach the end of the chain.
  for (let i = 0; i < 6; i++) await settle();
  const lines = await talk(process, chatId);
  expect(lines.filter((line) => line.includes('You, @Ben')).length).toBeLessThan(8);
  // The notice comes from no bot, which is why talk puts 'owner' before it.
  expect(lines.at(-1)).toBe('owner: The bots in this group have gone back and forth too often, so they stop here');
});

it('lets the owner have a member go on whom another has called and a crash cut off', async () => {
  // A hook inside Ben's model call, so that the crash falls after Ada has called him and before
  // his answer is written. It is set only once the group exists.
  let beforeAnswer = () => {};
  const { world, start, process, chatId } = await createGroup((name) => {
    if (name === 'Ben') beforeAnswer();
    return name === 'Ada' ? 'What will it cost, @Ben?' : '200 euros';
  });
  beforeAnswer = () => world.dieAt('');
  // Not awaited, since the process dies before the exchange is over.
  void process.answer('chat.send', { chatId, text: '@Ada begin' });
  await settle();
  expect(process.isDead()).toBe(true);
  // Taken away again, or the resumed run would kill the new process as well.
  beforeAnswer = () => {};
  const restarted = await start();
  await settle();
  const { events } = await restarted.ask('chats.tail', { chatId });
  const last = events.findLast((line) => line.t === 'run');
  expect(last).toMatchObject({ status: 'interrupted' });
  await restarted.ask('chat.resume', { chatId, runId: last?.runId ?? '' });
  await settle();
  expect((await talk(restarted, chatId)).at(-1)).toBe('Ben: 200 euros');
});

it('answers the owner once for each member, wherever the application dies', async () => {
  // `deadly` is the number of the write at which the process dies; 0 lets it live. The result
  // lists what went wrong and how many writes there were.
  async function play(deadly: number) {
    const { world, start, process: first, chatId } = await createGroup((name) => `${name} is here`, ['Ada', 'Ben']);
    // Writes from building the group don't count, so write 1 is the first that the message causes.
    const before = world.writes();
    world.dieAt('', deadly);
    const message = { chatId, id: 'hello', text: 'Hello @Ada and @Ben' };
    void first.answer('chat.send', message);
    await settle();
    await settle();
    const writes = world.writes() - before;
    const process = first.isDead() ? await start() : first;
    // Its page has heard no answer, and sends it again.
    await process.ask('chat.send', message);
    // A resumed run can lead to a further one that was cut off, so this looks again up to three
    // times.
    for (let round = 0; round < 3; round++) {
      const { events } = await process.ask('chats.tail', { chatId });
      // A run has several lines; the map keeps the last status of each, so a run that has since
      // ended is not resumed.
      const runs = new Map(events.flatMap((line) => (line.t === 'run' ? [[line.runId, line.status]] : [])));
      for (const [runId = '', status] of runs)
        if (status === 'interrupted') await process.answer('chat.resume', { chatId, runId });
      await settle();
    }
    const lines = await talk(process, chatId);
    const faults = [];
    const owner = lines.filter((line) => line.startsWith('owner: Hello')).length;
    if (owner !== 1) faults.push(`the owner's words stand there ${owner} times`);
    if (owner === 1)
      for (const name of ['Ada', 'Ben'])
        if (!lines.includes(`${name}: ${name} is here`)) faults.push(`${name} never answered`);
    if (process.host.summary().open > 0) faults.push('a run has not ended');
    return { faults, writes };
  }
  const { faults, writes } = await play(0);
  expect(faults).toEqual([]);
  // First a run without a crash tells how many writes there are, then each of them becomes the
  // point of death once. The number is part of the comparison, so a failure shows where it
  // happened.
  for (let at = 1; at <= writes; at++) expect([at, (await play(at)).faults]).toEqual([at, []]);
});

it('changes its members and title, and goes with the chat', async () => {
  const { process, chatId, members, world } = await createGroup((name) => name);
  await expect(process.ask('groups.create', { members: members.slice(0, 1) })).rejects.toThrow('at least two');
  await expect(process.ask('groups.update', { chatId, title: '  ' })).rejects.toThrow('invalid');
  await process.ask('groups.update', { chatId, title: 'Trip', members: members.slice(0, 2) });
  await process.ask('chat.send', { chatId, text: '@Cleo are you there?' });
  await settle();
  // Nobody of that name is here any more, so everybody is meant.
  expect((await talk(process, chatId)).slice(1)).toEqual(['Ada: Ada', 'Ben: Ben']);
  // A group needs two members when it is made, but it lives on with one after a bot is removed.
  await process.ask('bots.remove', { id: members[1]! });
  expect((await process.ask('host.snapshot')).chats.find(({ id }) => id === chatId)).toMatchObject({
    title: 'Trip',
    members: [members[0]],
  });
  await process.ask('chats.remove', { chatId });
  // No path on the disk may still contain the chat's id.
  expect([...world.disk.files.keys()].filter((path) => path.includes(chatId))).toEqual([]);
});
