/*
 * Plays through how messages wait for a busy bot, in a fake world whose host process can die and
 * be started again. Replies held back by `later` keep a bot busy for as long as a test needs. The
 * tests then compare two views: the queue that clients see in the snapshot, and the lines of the
 * chat's log.
 */
import type { FauxResponseStep } from '@earendil-works/pi-ai';
import type { HostSnapshot } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import { createWorld, linesOf, newBot, type Process, says, settle, type World } from '../fake-world.ts';

let world: World;
beforeEach(() => {
  setLang('en');
  world = createWorld();
});

/**
 * Looks at the first chat only. `queued` is left out of a chat where nothing waits, which gives an
 * empty list here.
 */
const queueOf = async ({ ask }: Process) =>
  ((await ask('host.snapshot')) as HostSnapshot).chats[0]?.queued?.map(({ id }) => id) ?? [];

/** An answer that comes when the test says so. */
function later(text: string) {
  // Until `come` is called the run stays at work. Tests that never call it have a bot that stays
  // busy until its process dies.
  const { promise, resolve } = Promise.withResolvers<void>();
  const step: FauxResponseStep = async () => {
    await promise;
    return says(text);
  };
  return { step, come: resolve };
}

it('has what is written to a busy bot wait with the host, and tells the bot once however often it comes', async () => {
  const first = later('One.');
  const process = await world.start({ replies: [first.step, says('Two.'), says('Three.')] });
  const { chatId } = await newBot(process);
  const send = (text: string) => process.ask('chat.send', { chatId, id: `id ${text}`, text, mode: 'free' });
  await Promise.all([send('a'), send('a')]);
  await settle();
  await Promise.all([send('b'), send('b')]);
  await send('c');
  // By now this one is neither being delivered nor in the inbox, so only the chat's log can tell
  // that it came before.
  await send('a');
  expect(await queueOf(process)).toEqual(['id b', 'id c']);
  first.come();
  await settle();
  await send('b');
  await settle();
  expect(await queueOf(process)).toEqual([]);
  const lines = (await linesOf(process, chatId)).filter((line) => !line.startsWith('run'));
  // Each waiting message got a run of its own, in the order in which they came.
  expect(lines).toEqual(['user a', 'text One.', 'user b', 'text Two.', 'user c', 'text Three.']);
});

it('hears a message once that comes again, wherever the application died when it first came', async () => {
  // Sends `b` while the disk fails at write number `deadly`, then sends it again to a new process
  // in the same world.
  async function play(deadly: number, isBusy: boolean) {
    world = createWorld();
    const first = await world.start({ replies: [later('').step] });
    const { chatId } = await newBot(first);
    if (isBusy) await first.ask('chat.send', { chatId, id: 'a', text: 'a', mode: 'free' });
    await settle();
    const before = world.writes();
    world.dieAt('', deadly);
    const message = { chatId, id: 'b', text: 'b', mode: 'free' as const };
    // Not awaited, as the answer may never come once the process can't write.
    void first.answer('chat.send', message);
    await settle();
    const writes = world.writes() - before;
    first.die();
    const second = await world.start({ replies: Array.from({ length: 9 }, () => says('Yes.')) });
    await second.ask('chat.send', message);
    await settle();
    // In the log or still in the queue, the sum must be 1: 0 means that the message was lost, 2
    // that it counts twice.
    const said = (await linesOf(second, chatId)).filter((line) => line === 'user b').length;
    return { said: said + (await queueOf(second)).length, writes };
  }
  for (const isBusy of [false, true]) {
    // The round with 0 tells how many writes a send makes. With 3 writes, the loop would play
    // rounds 1, 2 and 3. `isBusy` and `at` stand in the comparison so that a failure names its
    // round.
    const { writes } = await play(0, isBusy);
    for (let at = 1; at <= writes; at++) expect([isBusy, at, (await play(at, isBusy)).said]).toEqual([isBusy, at, 1]);
  }
});

it('holds the queue after a stop, also over a crash, until its owner has it go on', async () => {
  const before = await world.start({ replies: [later('').step] });
  const { chatId } = await newBot(before);
  for (const text of ['a', 'b']) {
    await before.ask('chat.send', { chatId, id: text, text, mode: 'free' });
    await settle();
  }
  await before.ask('chat.stop', { chatId });
  await settle();
  before.die();
  const after = await world.start({ replies: [says('Two.')] });
  await settle();
  // The new process has settled and has a reply ready, yet `b` must still wait and not be in the
  // log.
  expect([await queueOf(after), (await linesOf(after, chatId)).includes('user b')]).toEqual([['b'], false]);
  await after.ask('chat.queue', { chatId, change: 'go' });
  await settle();
  expect((await linesOf(after, chatId)).slice(-3)).toEqual(['user b', 'text Two.', 'run done']);
});

it('gives a waiting message back, or tells the bot at once', async () => {
  const first = later('One.');
  const process = await world.start({ replies: [first.step, says('Two.')] });
  const { chatId } = await newBot(process);
  for (const text of ['a', 'b', 'c']) {
    await process.ask('chat.send', { chatId, id: text, text, mode: 'free' });
    await settle();
  }
  await process.ask('chat.queue', { chatId, id: 'b', change: 'take' });
  await process.ask('chat.queue', { chatId, id: 'c', change: 'steer' });
  expect(await queueOf(process)).toEqual([]);
  await expect(process.ask('chat.queue', { chatId, id: 'c', change: 'take' })).rejects.toThrow('not-found');
  first.come();
  await settle();
  const lines = (await linesOf(process, chatId)).filter((line) => !line.startsWith('run'));
  // `c` stands before the first answer because it went into the run at work, and `Two.` answers it
  // there. `b` was taken back and appears nowhere.
  expect(lines).toEqual(['user a', 'user c', 'text One.', 'text Two.']);
});

it('either gives a waiting message back or tells the bot, also when that is just getting free', async () => {
  const outcomes = new Set<string>();
  // Forty rounds, from 0 to 390 ticks, let the `take` arrive at different moments while the first
  // run ends.
  for (let wait = 0; wait < 400; wait += 10) {
    world = createWorld();
    const first = later('One.');
    const process = await world.start({ replies: [first.step, says('Two.')] });
    const { chatId } = await newBot(process);
    for (const text of ['a', 'b']) {
      await process.ask('chat.send', { chatId, id: text, text, mode: 'free' });
      await settle();
    }
    first.come();
    for (let tick = 0; tick < wait; tick++) await null;
    // `answer` reports a refusal as `ok: false` where `ask` would reject, and here a refusal is
    // one of the proper outcomes.
    const { ok } = await process.answer('chat.queue', { chatId, id: 'b', change: 'take' });
    await settle();
    const isSaid = (await linesOf(process, chatId)).includes('user b');
    outcomes.add(`${ok ? 'given back' : 'kept'}, ${isSaid ? 'told' : 'not told'}`);
  }
  // Both outcomes must turn up, which shows that the rounds reached either side of the handover.
  // `given back, told` would be a message that the bot got all the same, `kept, not told` one that
  // was lost.
  expect([...outcomes].sort()).toEqual(['given back, not told', 'kept, told']);
});
