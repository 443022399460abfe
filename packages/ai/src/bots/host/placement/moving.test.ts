/*
 * Drives whole simulated computers through the requests an application sends and checks what a bot
 * keeps, loses or must wait for when it moves. Four ways are covered: a code that leads through
 * the synced library and back, an offer heard during start, a direct release with a token that is
 * taken back, and an export brought in as a file. Most of it reads state back through snapshots
 * and chat lines, after sync has carried files across and settle has let pending work finish.
 */
import { type HostSnapshot, permissionsOf } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import { createComputers, type FakeComputer } from '../fake-computers.ts';
import { calls, linesOf, newBot, says, settle } from '../fake-world.ts';

// The expected chat lines hold translated text, such as 'Its duties were changed elsewhere', so
// the language is set before each test.
beforeEach(() => setLang('en'));

/**
 * Goes through app() on each call, so asking for an entry also starts a computer that has died.
 * The answer is undefined where the snapshot doesn't hold the bot.
 */
const entryOn = async (computer: FakeComputer, id: string) => {
  const { bots } = (await (await computer.app()).ask('host.snapshot')) as HostSnapshot;
  return bots.find(({ bot }) => bot.id === id);
};

/** A bot on the first of two computers, with a chat, a memory, a routine and a rule. */
async function setUp() {
  const { computers, sync } = createComputers('desk', 'lap');
  const [desk, lap] = computers as [FakeComputer, FakeComputer];
  // Desk answers 'Noted.' and lap 'I know.', so a chat line later tells which computer wrote it.
  const app = await desk.app(Array.from({ length: 20 }, () => says('Noted.')));
  const { botId, chatId } = await newBot(app);
  await app.ask('chat.send', { chatId, text: 'I like tea' });
  await app.ask('memory.put', { botId, entries: [{ tier: 'core', text: 'Likes tea', at: '', by: 'owner' }] });
  const spec = { kind: 'every', minutes: 60 } as const;
  const routine = await app.ask('routines.create', { botId, name: 'Mail', prompt: 'Read my mail', spec });
  await app.ask('rules.upsert', { rule: { list: 'ask', text: 'Ask before mails' } });
  // The run must be over before the sync, since the first test expects the chat to end in 'run
  // done'.
  await settle();
  await lap.app(Array.from({ length: 20 }, () => says('I know.')));
  await sync();
  return { desk, lap, sync, botId, chatId, routine };
}

it('moves a bot through the library and back, with its chats, memory, routine and rules', async () => {
  const { desk, lap, sync, botId, chatId, routine } = await setUp();
  await (await desk.app()).ask('host.settings.set', { settings: { name: 'Study' } });
  const { code } = await (await desk.app()).ask('bots.handOver', { id: botId });
  // A repeated handover is no new one: handOver finds its own release with no named target, uses
  // that token as the code again and leaves the parcel as it is.
  expect((await (await desk.app()).ask('bots.handOver', { id: botId })).code).toBe(code);
  expect(await entryOn(desk, botId)).toMatchObject({ mine: false, handover: 'given' });
  await sync();
  expect(await entryOn(lap, botId)).toMatchObject({
    mine: false,
    handover: 'offered',
    bot: { host: { name: 'Study' } },
  });
  const there = await lap.app();
  // A wrong code must leave the offer intact, since the next request takes the same bot with the
  // right code, in lower case.
  expect(await there.answer('bots.takeOver', { id: botId, code: 'ABCD-EFGH-JKLM' })).toMatchObject({ ok: false });
  const { imported } = await there.ask('bots.takeOver', { id: botId, code: code.toLowerCase() });
  expect(imported).toEqual({ chats: 1, routines: 1, rules: 1, pendingRules: 0 });
  await sync();
  const entry = await entryOn(desk, botId);
  // Once the higher claim has synced back, desk forgets that it gave the bot away: handover is
  // undefined, no longer 'given', and the host is lap.
  expect([entry?.mine, entry?.handover, entry?.bot.host.id]).toEqual([false, undefined, 'lap']);

  expect(await linesOf(there, chatId)).toEqual(['user I like tea', 'text Noted.', 'run done']);
  expect(await there.ask('memory.get', { botId })).toMatchObject({ entries: [{ text: 'Likes tea' }] });
  // The same next time shows that the move doesn't start the hour anew.
  expect(await there.ask('routines.list')).toMatchObject([{ id: routine.id, next: routine.next, enabled: true }]);
  await there.ask('chat.send', { chatId, text: 'What do I like?' });
  await settle();

  const back = await there.ask('bots.handOver', { id: botId });
  await sync();
  const home = await desk.app();
  await home.ask('bots.takeOver', { id: botId, code: back.code });
  await sync();
  expect((await linesOf(home, chatId)).slice(-3)).toEqual(['user What do I like?', 'text I know.', 'run done']);
  // Desk had this routine and this rule before the first move, so a length of one shows that the
  // return doesn't add them a second time.
  expect(await home.ask('routines.list')).toHaveLength(1);
  expect((await home.ask('rules.get')).book.ask).toHaveLength(1);
  expect([await entryOn(desk, botId), await entryOn(lap, botId)]).toMatchObject([{ mine: true }, { mine: false }]);
  expect([...desk.disk.files.keys()].filter((path) => path.includes('parcel'))).toEqual([]);
});

it('hears of a bot that is handed over while the application starts', async () => {
  const { desk, lap, sync, botId } = await setUp();
  lap.die();
  await (await desk.app()).ask('bots.handOver', { id: botId });
  // Only desk syncs while lap is down. Lap's own sync is tied to its next start, which entryOn
  // sets off, so the offer arrives in the middle of starting.
  await sync(desk);
  lap.atNextStart(() => sync(lap));
  expect(await entryOn(lap, botId)).toMatchObject({ mine: false, handover: 'offered' });
});

it('releases a bot once its work has stopped, and takes it back with that work', async () => {
  const { computers } = createComputers('desk');
  const [desk] = computers as [FakeComputer];
  // The first reply never settles, so the run is still busy when the release comes and stopWork
  // has to end it.
  const app = await desk.app([() => new Promise(() => {}), says('Thought.'), calls('send_mail', { to: 'eve' })]);
  const { botId, chatId } = await newBot(app);
  await app.ask('chat.send', { chatId, text: 'Think' });
  await settle();
  const move = { id: botId, to: { id: 'lap', name: 'lap' }, token: 't' };
  const pack = await app.ask('bots.release', move);
  // Equal packs are possible because time, epoch and lineage come from the stored release and not
  // from the moment of asking.
  expect(await app.ask('bots.release', move)).toEqual(pack);
  expect(await app.answer('bots.release', { ...move, token: 'u' })).toMatchObject({ error: { code: 'not-mine' } });
  expect(await app.answer('chat.send', { chatId, text: 'Hi' })).toMatchObject({ error: { code: 'not-mine' } });
  expect(await app.answer('bots.unrelease', { id: botId, token: 'u' })).toMatchObject({ error: { code: 'conflict' } });

  app.die();
  const later = await desk.app([says('Thought.'), calls('send_mail', { to: 'eve' }), says('Sent.')]);
  // The release was stored before the pack was handed out, so a restart doesn't make the bot run
  // here again.
  expect(await entryOn(desk, botId)).toMatchObject({ mine: false, handover: 'given' });
  await later.ask('bots.unrelease', { id: botId, token: 't' });
  await settle();
  // Nobody sent a message after the restart: 'Thought.' comes from the stopped run, which showWork
  // resumes. That uses up the first reply, so the next message gets the mail call.
  expect((await linesOf(later, chatId)).slice(-2)).toEqual(['text Thought.', 'run done']);

  await later.ask('chat.send', { chatId, text: 'Write to Eve' });
  await settle();
  const { pending } = (await later.ask('host.snapshot')) as HostSnapshot;
  const cardId = pending[0]!.card.id;
  // Token 't' was used before, but taking the bot back removed that record, so this is a fresh
  // release.
  await later.ask('bots.release', move);
  // hideWork has dropped the card, so the request goes through but its result is not ok.
  expect(await later.answer('cards.answer', { cardId, choice: 'once' })).toMatchObject({ result: { ok: false } });
  // Without a token takeBack skips the comparison. The card returns under its old id, and its
  // answer sends the one mail expected below.
  await later.ask('bots.unrelease', { id: botId });
  await later.ask('cards.answer', { cardId, choice: 'once' });
  await settle();
  expect(desk.mails).toEqual(['eve']);
});

it('gives a bot from a file no rights, and takes what it brings for outside content', async () => {
  const { desk, lap, botId, chatId } = await setUp();
  const app = await desk.app();
  await app.ask('bots.config.set', {
    id: botId,
    patch: { permissions: 'bypass', notify: 'off', extraRead: ['/home/me'] },
  });
  await app.ask('rules.upsert', { rule: { list: 'allow', text: 'Anything', match: { tools: ['bash'] } } });
  // The trip through JSON leaves plain data, as a file would.
  const pack = JSON.parse(JSON.stringify(await app.ask('bots.export', { id: botId })));
  // By this name an earlier version knows when its owner wants to be asked.
  expect(pack.config.perm).toBe('bypass');
  const other = createComputers('other').computers[0]!;
  const there = await other.app();
  const { entry, imported } = await there.ask('bots.import', { pack });
  // Neither rule names a bot, so packBot takes both, the one that asks and the one that allows.
  // Both have to wait: 0 rules in force, 2 pending.
  expect(imported).toEqual({ chats: 1, routines: 1, rules: 0, pendingRules: 2 });
  expect(entry).toMatchObject({
    mine: true,
    config: { notify: 'off', extraRead: [], primaryChat: chatId },
    bot: { externalEdit: { file: 'bot.md' } },
  });
  // Of the settings, 'bypass' comes down to 'auto' and the extra folder is gone, while the
  // harmless notify stays 'off'.
  expect(permissionsOf(entry.config!)).toBe('auto');
  expect((await there.ask('rules.get')).book).toMatchObject({ ask: [], allow: [], pending: [{ bots: [botId] }, {}] });
  expect(await there.ask('routines.list')).toMatchObject([{ paused: { why: 'import' }, afterWeb: true }]);
  expect(await there.ask('memory.get', { botId })).toMatchObject({ entries: [{ text: 'Likes tea', tainted: true }] });
  // The first three lines are the old turn, so what is left is the line that the import added.
  expect((await linesOf(there, chatId)).slice(3)).toEqual(['line Its duties were changed elsewhere']);
  expect(await there.answer('bots.import', { pack })).toMatchObject({ error: { code: 'conflict' } });
  expect(await (await lap.app()).answer('bots.import', { pack: { ...pack, v: 2 } })).toMatchObject({ ok: false });
});
