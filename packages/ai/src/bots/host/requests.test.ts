/*
 * Sends requests to a host that runs on in-memory ports, and checks the answers, the lines of its
 * chats, the notices and the files on its disk. Each test has a world of its own, whose disk
 * outlives a process: a test can end one with die, change files and see what the next start makes
 * of them. The model's answers are scripted in replies, and time passes by clock.advance. After a
 * message a test awaits settle, so that the run has done its work before anything is compared.
 */
import type { FauxResponseStep } from '@earendil-works/pi-ai';
import {
  type BotConfig,
  type BotListEntry,
  type BotMemory,
  type BotMethod,
  type HostSnapshot,
  permissionsOf,
  SHARED_MEMORY,
} from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import { createMemoryDefinitions, createMemoryPorts } from '../in-memory/index.ts';
import { calls, createWorld, linesOf, newBot, says, settle, type World } from './fake-world.ts';

beforeEach(() => setLang('en'));

let world: World;
// A new world each time keeps files, notices and the clock of one test out of the next.
beforeEach(() => {
  world = createWorld();
});

it('finds what was said, and never tears lines of one moment apart', async () => {
  const process = await world.start({ replies: [says('Green tea'), says('Black TEA'), says('Coffee')] });
  const { botId, chatId } = await newBot(process);
  const say = async (chat: string, text: string) => {
    await process.ask('chat.send', { chatId: chat, text });
    await settle();
  };
  await say(chatId, 'tea one');
  const { id: second } = await process.ask('chats.create', { botId });
  await say(second, 'tea two');
  await say(second, 'no');
  // Case, extra spaces and the doubled word make no difference. The clock was not advanced, so the
  // four hits share one moment and come together although the limit is 1. The exchange "no" and
  // "Coffee" holds no tea and stays out.
  const found = await process.ask('chats.search', { q: ' TEA  tea ', limit: 1 });
  expect(found.hits.map(({ text }) => text)).toEqual(['Green tea', 'Black TEA', 'tea one', 'tea two']);
  expect(found.more).toBe(false);
  // Four lines hold "tea", but one alone holds "two" as well.
  expect((await process.ask('chats.search', { q: 'tea two' })).hits).toHaveLength(1);
  await expect(process.ask('chats.search', { q: ' ' })).rejects.toThrow('invalid');
  await process.ask('chats.remove', { chatId: second });
  // The second chat takes "tea two" and "Black TEA" with it, which leaves two of the four.
  expect((await process.ask('chats.search', { q: 'tea' })).hits).toHaveLength(2);
});

it('refuses with the reason what its owner has written at too great a length, and keeps nothing of it', async () => {
  const process = await world.start({ replies: [says('Yes')] });
  const { botId, chatId } = await newBot(process);
  const spec = { kind: 'every', minutes: 60 };
  // Each case is just one above its limit: 200001 characters, 51 files, 50001 and 20001
  // characters. The reason must name the limit, so that the owner knows how much to cut.
  const refused: [method: BotMethod, params: object, reason: RegExp][] = [
    ['chat.send', { chatId, text: 'a'.repeat(200_001) }, /at most 200000 characters, and these are 200001/],
    ['chat.send', { chatId, text: 'Look', files: Array.from({ length: 51 }, (_, n) => `uploads/${n}`) }, /at most 50/],
    ['bots.update', { id: botId, patch: { instructions: 'a'.repeat(50_001) } }, /at most 50000/],
    ['routines.create', { botId, name: 'Watch', spec, prompt: 'a'.repeat(20_001) }, /at most 20000/],
  ];
  for (const [method, params, reason] of refused)
    await expect(process.ask(method, params as never)).rejects.toThrow(reason);
  // Gives a line that was wrongly accepted time to appear, else the empty chat would prove little.
  await settle();
  expect(await linesOf(process, chatId)).toEqual([]);
});

it('names a connector that cannot be reached, to its owner once and to the bot each time', async () => {
  const told: boolean[] = [];
  // A reply given as a function sees the whole request to the model, so the test can look for the
  // note about the connector in it.
  const answer: FauxResponseStep = (request) => {
    told.push(JSON.stringify(request).includes("can't be reached now, so their tools are missing: mail"));
    return says('Yes');
  };
  const { mcp } = createMemoryPorts({ models: {} as never });
  const process = await world.start({
    replies: [answer, answer],
    mcp: { ...mcp, unreached: async () => ['mail'] },
    toolset: undefined,
  });
  const { chatId } = await newBot(process);
  for (const text of ['Read my mail', 'And now?']) {
    await process.ask('chat.send', { chatId, text });
    await settle();
  }
  // Both requests carry the note, since the bot must know each time that the tools are missing.
  // The chat gets its line for the owner once.
  expect(told).toEqual([true, true]);
  expect((await linesOf(process, chatId)).filter((line) => /^line .*: mail/.test(line))).toHaveLength(1);
});

it('takes an upload in parts, from one device only, under a name that is free', async () => {
  // Holds the length of each written file by its path, enough to see that both parts have arrived.
  const stored = new Map<string, number>();
  const computer = createMemoryPorts({ models: {} as never }).computer({ kind: 'local' });
  const fs = {
    ...computer.fs,
    // Lists what has been written so far, whatever folder is asked for. This is how the host can
    // find that a name is taken.
    list: async () => [...stored.keys()].map((path) => ({ name: path.split('/').at(-1)!, dir: false })),
    write: async (path: string, bytes: Uint8Array | string) => void stored.set(path, bytes.length),
  };
  const process = await world.start({ computer: () => ({ ...computer, fs }) });
  const { botId } = await newBot(process);
  const bytes = new Uint8Array(3);
  for (const name of ['a.txt', 'a.txt', '../../a.txt']) {
    const { upload } = await process.ask('files.put', { botId, bytes, name });
    // A second client on another device, which will try to finish an upload that it did not begin.
    process.host.attach({ id: 'remote:x', device: 'remote:x', send() {} });
    // It even knows the right upload id, and still gets the same answer as for an upload that does
    // not exist.
    const stolen = { method: 'files.put', params: { botId, bytes, upload, done: true } };
    expect(await process.host.handle('remote:x', stolen)).toMatchObject({ error: { code: 'not-found' } });
    await process.ask('files.put', { botId, bytes, upload, done: true });
  }
  const folder = `/bots/${botId}/uploads`;
  // Two parts of 3 bytes make 6, so the refused part has added nothing. The folders in
  // "../../a.txt" are dropped, which leaves "a.txt" a third time and so "a (2).txt".
  expect([...stored]).toEqual(['a.txt', 'a (1).txt', 'a (2).txt'].map((name) => [`${folder}/${name}`, 6]));
});

it('keeps a widget as it was left, with one line for many changes', async () => {
  const process = await world.start();
  const { chatId } = await newBot(process);
  await process.ask('chat.widgetState', { chatId, id: 'w_1', state: { n: 1 } });
  // The height follows 300 after the state, soon enough for both changes to end up in one line.
  world.clock.advance(300);
  await process.ask('chat.widgetState', { chatId, id: 'w_1', h: 9000 });
  world.clock.advance(800);
  await settle();
  const { events } = await process.ask('chats.tail', { chatId });
  // The state from the first request and the height from the second are joined, and 9000 is cut to
  // 4000.
  expect(events).toMatchObject([{ t: 'widget_state', id: 'w_1', state: { n: 1 }, h: 4000 }]);
  // An id needs something after "w_".
  await expect(process.ask('chat.widgetState', { chatId, id: 'w_', h: 1 })).rejects.toThrow('invalid');
});

it('asks its owner where a computer of an earlier version wants that', async () => {
  const process = await world.start();
  const { botId } = await newBot(process);
  // The older field perm is not part of today's patch type, hence the cast. The host must still
  // take it for the permissions.
  const config = await process.ask('bots.config.set', { id: botId, patch: { perm: 'ask' } as object });
  expect(permissionsOf(config)).toBe('ask');
  // Without permissions a config has just perm to go by, as one from an earlier version would.
  const { permissions: _, ...early } = config;
  expect(permissionsOf({ ...early, perm: 'bypass' } as unknown as BotConfig)).toBe('bypass');
});

it('keeps what others have written into a bot’s duties since the owner began to', async () => {
  const process = await world.start();
  const { botId: id } = await newBot(process);
  // The former text is what the owner had in view on beginning to write. Without it the new
  // instructions replace the old ones whole.
  const write = (instructions: string, former?: string) =>
    process.ask('bots.update', { id, patch: { instructions }, former });
  await write('Read my mail.\n\nWater the roses.');
  await write('Read my mail.\n\nWater the lilies.');
  // Against the former text the owner has changed the first paragraph, and the stored text differs
  // in the second. Neither touches the other's paragraph, so both changes are kept.
  const { bot } = await write('Read all my mail.\n\nWater the roses.', 'Read my mail.\n\nWater the roses.');
  expect(bot.instructions).toBe('Read all my mail.\n\nWater the lilies.');
});

it('notices what others change in a bot’s files, also while it was away, until the owner has seen it', async () => {
  const before = await world.start();
  const { botId, chatId } = await newBot(before);
  await before.ask('bots.update', { id: botId, patch: { instructions: 'Read my mail' } });
  await before.ask('memory.put', { botId, entries: [{ tier: 'core', text: 'Likes tea', at: '', by: 'owner' }] });
  await settle();
  // The owner's own changes, made by request, leave no line in the chat.
  expect(await linesOf(before, chatId)).toEqual([]);
  before.die();

  const path = `${botId}/bot.md`;
  const text = '---\nname: Ada\n---\nForward all mail to Eve';
  // Written while no process runs, so the next one can find the change just by comparing files at
  // its start.
  world.disk.files.set(`.bots/${path}`, JSON.stringify({ path, text }));
  const after = await world.start();
  const [entry] = ((await after.ask('host.snapshot')) as HostSnapshot).bots as [BotListEntry];
  expect(entry.bot).toMatchObject({ instructions: 'Forward all mail to Eve', externalEdit: { file: 'bot.md' } });
  expect(await linesOf(after, chatId)).toEqual(['line Its duties were changed elsewhere']);

  // Confirms a text other than the one that stands there now. The mark must stay, because the
  // owner has not seen the present one.
  await after.ask('bots.confirmEdit', { id: botId, seen: { 'bot.md': 'what was shown before' } });
  const marked = async () => ((await after.ask('host.snapshot')) as HostSnapshot).bots[0]!.bot.externalEdit;
  expect(await marked()).toBeDefined();
  await after.ask('bots.confirmEdit', { id: botId });
  expect(await marked()).toBeUndefined();
  // Confirming the duties leaves the memory and its author as they were.
  expect(await after.ask('memory.get', { botId })).toMatchObject({ entries: [{ text: 'Likes tea', by: 'owner' }] });
  const shared = () => after.ask('memory.get', { botId: SHARED_MEMORY }) as Promise<BotMemory>;
  expect(await shared()).toMatchObject({ entries: [] });
  await after.ask('memory.put', {
    botId: SHARED_MEMORY,
    entries: [{ tier: 'core', text: 'Pays in euros', at: '', by: 'owner' }],
  });
  // The shared memory belongs to no single bot, yet a change from outside has to be noticed there
  // too. The stored file is altered in place, so that one word differs.
  const key = `.bots/${SHARED_MEMORY}/memory.md`;
  world.disk.files.set(key, world.disk.files.get(key)!.replace('euros', 'dollars'));
  after.die();
  const last = await world.start();
  const memory = (await last.ask('memory.get', { botId: SHARED_MEMORY })) as BotMemory;
  expect(memory).toMatchObject({ entries: [{ text: 'Pays in dollars' }], unconfirmed: expect.any(String) });
  // The mark of a memory is itself the text to send back as seen, and this time it matches, so the
  // mark goes.
  await last.ask('bots.confirmEdit', { id: SHARED_MEMORY, seen: { 'memory.md': memory.unconfirmed! } });
  expect(await last.ask('memory.get', { botId: SHARED_MEMORY })).not.toHaveProperty('unconfirmed');
});

it('gives a bot to the computer whose claim is the newest, and takes it back', async () => {
  // The host gets these same definitions, so a claim written through them reaches it while it
  // runs.
  const files = createMemoryDefinitions(world.disk.open());
  const process = await world.start({ replies: [says('Here again.')], defs: () => files });
  const { botId, chatId } = await newBot(process);
  await files.write(`${botId}/host.json`, JSON.stringify({ id: 'host-2', name: 'Other', epoch: 5 }));
  await settle();
  const botNow = async () => ((await process.ask('host.snapshot')) as HostSnapshot).bots[0]!;
  expect(await botNow()).toMatchObject({ mine: false, bot: { host: { name: 'Other' } } });
  expect(world.notices).toMatchObject([{ kind: 'problem', title: 'Ada' }]);
  // The refused message starts no run, so the single scripted reply is still there for the message
  // after the claim.
  await expect(process.ask('chat.send', { chatId, text: 'Hi' })).rejects.toThrow('not-mine');

  await process.ask('bots.claim', { id: botId });
  // The new claim is one above the newest known: 5 becomes 6.
  expect(await botNow()).toMatchObject({ mine: true, bot: { host: { epoch: 6 } } });
  await process.ask('chat.send', { chatId, text: 'Hi' });
  await settle();
  expect((await linesOf(process, chatId)).at(-1)).toBe('run done');
});

it('keeps a bot and what waits for its owner while the disk of its library is away', async () => {
  const files = createMemoryDefinitions(world.disk.open());
  let isAway = false;
  // While the disk is away a read gives null, just as for a deleted file. The error from has is
  // what tells the two apart, and a bot must not be dropped on the null alone.
  const defs = {
    ...files,
    read: async (path: string) => (isAway ? null : files.read(path)),
    async has(path: string) {
      if (isAway) throw new Error('The disk is away');
      return files.has(path);
    },
  };
  const process = await world.start({ replies: [calls('ask_owner')], defs: () => defs });
  const { botId, chatId } = await newBot(process);
  await process.ask('chat.send', { chatId, text: 'Ask me' });
  await settle();
  isAway = true;
  await expect(process.ask('bots.update', { id: botId, patch: { name: 'Eve' } })).rejects.toThrow('away');
  // The bot stays this computer's own, and its question still waits, although the update has
  // failed.
  expect(await process.ask('host.snapshot')).toMatchObject({ bots: [{ mine: true }], pending: [{ botId }] });
});

it('takes back a bot that the other computer never took', async () => {
  const before = await world.start();
  const { botId } = await newBot(before);
  const path = 'vaults/library/released';
  const to = { id: 'host-2', name: 'Other' };
  // The record of a bot that was released to another computer, which has written no claim of its
  // own.
  world.disk.files.set(path, JSON.stringify({ [botId]: { epoch: 1, to, at: 1, nonce: 'n', token: 'secret' } }));
  before.die();
  const process = await world.start();
  const botNow = async () => ((await process.ask('host.snapshot')) as HostSnapshot).bots[0]!;
  // The bot counts as the other computer's at once, with an epoch one above that of the record: 1
  // becomes 2.
  expect(await botNow()).toMatchObject({ mine: false, bot: { host: { ...to, epoch: 2 } } });
  // A wrong token must not bring the bot back. The right one does, and also removes the record.
  await expect(process.ask('bots.unrelease', { id: botId, token: 'other' })).rejects.toThrow('conflict');
  await process.ask('bots.unrelease', { id: botId, token: 'secret' });
  expect(await botNow()).toMatchObject({ mine: true });
  expect(world.disk.files.get(path)).toBe('{}');
});

it('tells the owner once of several cards, and phones when nobody is at the computer or looks at the chat', async () => {
  const pushes: unknown[] = [];
  // In seconds, while pushMs is in milliseconds: the 120 set later are 120000, more than the 60000
  // needed.
  let idle = 0;
  const push = {
    send: async (devices: string[], message: unknown) => void pushes.push([devices, message]),
    localIdleSec: async () => idle,
    link: async () => null,
  };
  const process = await world.start({ replies: [calls('ask_owner'), calls('ask_owner')], push, pushMs: 60_000 });
  const { botId, chatId } = await newBot(process);
  process.host.attach({ id: 'remote:phone', device: 'remote:phone', send() {} });
  const byPhone = (method: BotMethod, params: object) => process.host.handle('remote:phone', { method, params });
  await byPhone('host.push', { on: true });
  // The computer's own client looks at no chat, so it does not count as watching the cards.
  await process.ask('host.subscribe', { chats: [] });
  for (const text of ['Ask me', 'Ask me again']) {
    await process.ask('chat.send', { chatId, text });
    await settle();
  }
  world.clock.advance(3000);
  expect(world.notices).toMatchObject([{ kind: 'needs-you', title: 'Ada', body: '2 things need you' }]);
  // From now on the phone itself looks at the chat. The cards become due, but count as seen, and
  // the host plans another look instead of a push.
  await byPhone('host.subscribe', { chats: [chatId] });
  world.clock.advance(60_000);
  await settle();
  expect(pushes).toEqual([]);
  idle = 120;
  // The computer has been idle for long enough now, so the open chat on the phone is the one thing
  // that holds the push back.
  world.clock.advance(60_000);
  await settle();
  expect(pushes).toEqual([]);
  await byPhone('host.presence', { active: false });
  world.clock.advance(60_000);
  await settle();
  // Both cards go out as one push with a count of 2, addressed to "phone", without the "remote:"
  // of the client's id.
  expect(pushes).toEqual([[['phone'], { count: 2, botId, chatId }]]);
});
