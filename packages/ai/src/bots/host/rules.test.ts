/*
 * Checks through whole host processes in a fake world that only the owner's own decisions let bots
 * act without asking. A test scripts the model's replies, drives the process with requests and
 * then looks at deleted cards, pending approvals and the rule book. World and seal marks are new
 * for each test but outlive a process, so a second start within a test finds the same disk. Each
 * message or clock step needs settle before its effects can be checked.
 */
import type { HostSnapshot, RuleBook } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import type { SealPort } from '../ports/index.ts';
import { calls, createWorld, newBot, type Process, says, settle, type World } from './fake-world.ts';

beforeEach(() => setLang('en'));

let world: World;
let sealed: Set<string>;
beforeEach(() => {
  world = createWorld();
  sealed = new Set();
});

/**
 * Gives the same key on each call, so one process can verify what an earlier one sealed. The marks
 * are looked up at call time and so land in the running test's fresh set.
 */
const seal: SealPort = {
  key: async () => new Uint8Array(32).fill(7),
  state: async () => 'ok',
  sealed: async (key) => sealed.has(key),
  markSealed: async (key) => void sealed.add(key),
};

const snapshotOf = ({ ask }: Process) => ask('host.snapshot') as Promise<HostSnapshot>;

async function say({ ask }: Process, chatId: string): Promise<void> {
  await ask('chat.send', { chatId, text: 'Clean up' });
  await settle();
}

it('remembers what the owner always allows, but takes no rule that somebody else has written', async () => {
  // Each round takes two replies, the tool call and the closing words. The third round is for the
  // message sent after the book has been forged.
  const cleaning = ['a', 'b', 'c'].flatMap((card) => [calls('delete_card', { card }), says('Done.')]);
  const process = await world.start({ replies: cleaning, gateway: undefined, seal });
  const { botId, chatId } = await newBot(process);
  await process.ask('bots.config.set', { id: botId, patch: { permissions: 'ask' } });
  await say(process, chatId);
  const [asked] = (await snapshotOf(process)).pending;
  expect(asked?.card).toMatchObject({ kind: 'approval', choices: ['once', 'always', 'deny'] });
  await process.ask('cards.answer', { cardId: asked!.card.id, choice: 'always' });
  await settle();
  await say(process, chatId);
  // Card a went through the owner's answer; b went through the new rule without a card.
  expect(world.deleted).toEqual(['a', 'b']);
  // Hits are gathered in memory and written 30 seconds after the first one, so the clock has to
  // pass that point. Only b counts, hence one hit.
  world.clock.advance(60_000);
  await settle();
  const { book } = await process.ask('rules.get');
  expect(book.allow).toMatchObject([{ source: 'card', bots: [botId], createdBy: 'local', hits: 1 }]);

  const [path, text] = [...world.disk.files].find(([name]) => name.endsWith('/rules'))!;
  const forged = JSON.parse(text) as RuleBook;
  // Widens a copy of the real rule and writes the book back without sealing it anew.
  forged.allow.push({ ...forged.allow[0]!, id: 'forged', match: { effects: ['delete'], tools: ['delete_card'] } });
  world.disk.files.set(path, JSON.stringify(forged));
  await say(process, chatId);
  // Card c stays although the owner's real rule would cover it: a broken seal puts the whole book
  // out of force, not just the added rule.
  expect(world.deleted).toEqual(['a', 'b']);
  expect(await snapshotOf(process)).toMatchObject({ pending: [{}], rulesBroken: { why: 'mac' } });

  // No change may build on a broken book. Refusing to trust it then leaves the allow list empty,
  // the real rule included.
  await expect(process.ask('rules.remove', { id: book.allow[0]!.id })).rejects.toThrow('conflict');
  await process.ask('rules.resolveSeal', { trust: false });
  expect((await process.ask('rules.get')).book.allow).toEqual([]);
});

it('asks from the next call on when its owner no longer lets it act alone', async () => {
  // The second reply uses process and botId from inside the call that creates process. This works
  // because it runs only once say has started a run, and the self-reference is why the type is
  // written out.
  const process: Process = await world.start({
    replies: [
      calls('delete_card', { card: 'a' }),
      async () => {
        await process.ask('bots.config.set', { id: botId, patch: { permissions: 'ask' } });
        return calls('delete_card', { card: 'b' });
      },
    ],
    gateway: undefined,
  });
  const { botId, chatId } = await newBot(process);
  await process.ask('bots.config.set', { id: botId, patch: { permissions: 'bypass' } });
  await say(process, chatId);
  // The permission is looked up for each call: a went through under bypass, b waits for approval
  // within the same run.
  expect(world.deleted).toEqual(['a']);
  expect((await snapshotOf(process)).pending).toMatchObject([{ card: { kind: 'approval' } }]);
});

it('gives bots back what they may do once the keychain opens, and loses nothing of it', async () => {
  const before = await world.start({ seal });
  const { botId } = await newBot(before);
  await before.ask('bots.config.set', { id: botId, patch: { permissions: 'bypass' } });
  before.die();
  let isLocked = true;
  const key = async () => {
    if (isLocked) throw new Error('locked');
    return seal.key();
  };
  const after = await world.start({ seal: { ...seal, key } });
  // While the key can't be read, the bot falls back to asking.
  expect(await after.ask('bots.config.get', { id: botId })).toMatchObject({ permissions: 'ask' });
  isLocked = false;
  // Changes another field on purpose: had the locked state been taken for the real one, this write
  // would have stored ask for good.
  await after.ask('bots.config.set', { id: botId, patch: { notify: 'off' } });
  expect(await after.ask('bots.config.get', { id: botId })).toMatchObject({ permissions: 'bypass', notify: 'off' });
});

it('lets the owner allow in the morning what nobody answered at night, also after a new start', async () => {
  const night = await world.start({
    replies: [calls('delete_card', { card: 'a' }), says('Nobody answered.')],
    gateway: undefined,
    seal,
  });
  const { botId } = await newBot(night);
  await night.ask('bots.config.set', { id: botId, patch: { permissions: 'ask' } });
  // Ten hours between runs keep the schedule out of the three hours that pass below, so only the
  // run started by hand asks.
  const { id } = await night.ask('routines.create', {
    botId,
    name: 'Tidy',
    prompt: 'Clean up',
    spec: { kind: 'every', minutes: 600 },
  });
  await night.ask('routines.runNow', { id });
  await settle();
  const [asked] = (await snapshotOf(night)).pending;
  // Long enough for the approval to expire, which clears it from the pending cards without
  // deleting anything.
  world.clock.advance(3 * 60 * 60_000);
  await settle();
  expect(world.deleted).toEqual([]);
  expect((await snapshotOf(night)).pending).toEqual([]);
  // Its id is the one planted in the stored card, to show whether answering could overwrite it.
  const { id: own } = await night.ask('rules.upsert', {
    rule: { list: 'ask', text: 'Mails', match: { tools: ['mail'] } },
  });
  night.die();

  // Conversations lie in the library, where others may have written: a card must not change another rule.
  for (const [path, text] of world.disk.files)
    if (path.includes(asked!.chatId)) world.disk.files.set(path, text.replaceAll('"rule":{', `"rule":{"id":"${own}",`));
  const morning = await world.start({ gateway: undefined, seal });
  const answer = { cardId: asked!.card.id, choice: 'always', extra: { chatId: asked!.chatId } };
  expect(await morning.ask('cards.answer', answer)).toEqual({ ok: true });
  const { book } = await morning.ask('rules.get');
  // The planted id had no effect: the owner's rule is still in the ask list, and the answer added
  // a separate rule for this bot alone.
  expect(book).toMatchObject({ ask: [{ id: own }], allow: [{ source: 'card', bots: [botId] }] });
  expect(await morning.ask('cards.answer', answer)).toEqual({ ok: false, why: 'answered' });
});
