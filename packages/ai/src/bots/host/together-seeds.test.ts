/*
 * Plays random days for three bots that hand tasks to one another and talk in a group, and expects
 * no task to be answered twice and nothing to be left waiting. Twenty-five random events mix
 * messages with stops, injected faults and deaths of the process; then the faults are cleared and
 * eight rounds of resuming and answering let the work run out. The result is judged from what is
 * left: open runs, cards, helpers still waited for, the inbox on disk, and the tasks in each
 * helper's chat counted against the answers in the asker's chat.
 */
import type { FauxResponseStep } from '@earendil-works/pi-ai';
import type { BotListEntry, HostSnapshot } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { expect, it } from 'vitest';
import { createChance } from '../../../../../tests/harness/chance.ts';
import { type Message, textOf } from '../../messages/index.ts';
import { calls, createWorld, type Process, says, settle } from './fake-world.ts';

const MINUTE = 60_000;
const SEEDS = 60;
/** Those that once found a fault are played besides. */
const FAULTY = [75, 218, 1005, 1280];
const NAMES = ['Ada', 'Ben', 'Cleo'];

/** Hands "ask Ben Cleo 3" on from name to name; every other message is answered. In a group it calls whom it is told to. */
const model = ({ messages }: { messages: unknown }) => {
  const said = messages as Message[];
  const last = said.findLastIndex(({ role }) => role === 'user');
  const text = textOf(said[last] ?? {});
  const hasActed = said.slice(last).some(({ role }) => role === 'toolResult');
  // From "ask Ben Cleo 3" come the names Ben and Cleo and the number 3. Ben is sent "ask Cleo 3"
  // and in turn sends Cleo "do 3", which no longer matches and is answered with "Done 3".
  const [, names = '', number = ''] = /(?:^|\n)ask ((?:\w+ )+)(\d+)/.exec(text) ?? [];
  const [next, ...rest] = names.trim().split(' ');
  if (next && !hasActed)
    return calls('bot_send', { bot: next, text: rest.length > 0 ? `ask ${rest.join(' ')} ${number}` : `do ${number}` });
  const [, called] = /call (\w+)/.exec(text) ?? [];
  return says(called ? `Over to you, @${called}` : `Done ${/\d+/.exec(text)?.[0] ?? ''}`);
};

async function play(seed: number): Promise<string[]> {
  const world = createWorld();
  const chance = createChance(seed);
  // Each reply takes a random number of turns of the event loop, so stops, faults and other
  // messages can arrive while a request is under way.
  const slow: FauxResponseStep = async (...request) => {
    for (let i = chance(40); i > 0; i--) await new Promise((resolve) => setImmediate(resolve));
    return model(request[0]);
  };
  const start = () => world.start({ replies: Array.from({ length: 400 }, () => slow), toolset: undefined });
  let process: Process = await start();
  const chats: string[] = [];
  const members: string[] = [];
  for (const name of NAMES) {
    const { bot, config } = (await process.ask('bots.create', { name })) as BotListEntry;
    chats.push(config!.primaryChat!);
    members.push(bot.id);
  }
  const { id: group } = await process.ask('groups.create', { members });
  let messages = 0;
  // Counts every attempt to stop a chat, even one that fails, because a stop is an accepted reason
  // for a task without an answer.
  let stops = 0;
  const pick = <Item>(items: readonly Item[]): Item => items[chance(items.length)]!;
  const snapshot = () => process.ask('host.snapshot') as Promise<HostSnapshot>;
  // The counts at the end compare whole chats, so the tail asked for must be long enough to hold
  // every line.
  const linesOf = async (chatId: string) => (await process.ask('chats.tail', { chatId, limit: 2000 })).events;

  async function answer(): Promise<void> {
    for (const { card } of (await snapshot()).pending)
      await process.answer('cards.answer', { cardId: card.id, choice: 'continue' });
  }
  const events: (() => unknown)[] = [
    () => process.answer('chat.send', { chatId: pick(chats), text: `ask ${pick(NAMES)} ${messages++}` }),
    () => process.answer('chat.send', { chatId: pick(chats), text: `ask ${pick(NAMES)} ${pick(NAMES)} ${messages++}` }),
    () => process.answer('chat.send', { chatId: group, text: `@${pick(NAMES)} call ${pick(NAMES)} ${messages++}` }),
    async () => ++stops && process.answer('chat.stop', { chatId: pick((await snapshot()).chats).id }),
    answer,
    () => process.host.stopAll(),
    () => process.host.resumeAll(),
    () => world.clock.advance(chance(40) * MINUTE),
    () => world.fill(true),
    () => world.fill(false),
    () => world.failAt(1 + chance(6)),
    () => world.dieAt('', 1 + chance(20)),
    () => process.die(),
    async () => {
      // After quitting, the process must also be marked dead, since happen starts a new one only
      // then.
      await process.host.quit();
      process.die();
    },
  ];
  const heal = () => {
    world.fill(false);
    world.failAt(0);
    world.dieAt('', 0);
  };
  async function happen(event: () => unknown): Promise<void> {
    const done = Promise.resolve()
      .then(event)
      .catch(() => {});
    // Goes on after one settle even if the event is not over, so an event whose process died
    // cannot hold up the play.
    await Promise.race([done, settle()]);
    // In about one case of three everything settles first. Otherwise only a few turns pass, and
    // the next event lands in the middle of unfinished work.
    if (chance(3) === 0) await settle();
    else for (let i = chance(12); i > 0; i--) await new Promise((resolve) => setImmediate(resolve));
    if (!process.isDead()) return;
    heal();
    // The helpers and events read this variable when they are called, so from here on they speak
    // to the new process.
    process = await start();
    await settle();
  }
  for (let i = 0; i < 25; i++) await happen(events[chance(events.length)]!);

  heal();
  // One round is not enough: an answer that comes back to its asker sets off another run, which
  // may itself be interrupted or need a card.
  for (let i = 0; i < 8; i++) {
    await happen(() => process.host.resumeAll());
    await happen(answer);
    await happen(async () => {
      for (const { id } of (await snapshot()).chats) {
        const runs = (await linesOf(id)).flatMap((line) =>
          line.t === 'run' ? [[line.runId, line.status] as const] : [],
        );
        // Later lines overwrite earlier ones in the map, so each run counts with its last status.
        for (const [runId, status] of new Map(runs))
          if (status === 'interrupted') await process.answer('chat.resume', { chatId: id, runId });
      }
    });
    await happen(() => world.clock.advance(MINUTE));
  }

  const { pending, chats: all } = await snapshot();
  const faults: string[] = [];
  // Sums tasks minus answers over all pairs of chats. A shortfall alone is no fault, unlike more
  // answers than tasks, which is reported for each pair.
  let missing = 0;
  if (process.host.summary().open > 0) faults.push('a run has not ended');
  if (pending.length > 0) faults.push('a card waits');
  for (const { id, asker, helpers } of all) {
    if (helpers) faults.push(`${id} still waits for ${JSON.stringify(helpers)}`);
    if (!asker) continue;
    // A run that began after a crash may say its own message twice, but never answers it twice.
    const tasks = (await linesOf(id)).filter((line) => line.t === 'user' && line.text.startsWith('⟦From Bot')).length;
    // Answers that arrive together share one message, parted by blank lines. Two tasks answered in
    // a single message of two parts count as two answers, so nothing is missing.
    const answers = (await linesOf(asker.chatId)).flatMap((line) =>
      line.t === 'user' && line.open?.chatId === id ? line.text.split('\n\n').length : [],
    );
    const total = answers.reduce((sum, one) => sum + one, 0);
    missing += tasks - total;
    if (total > tasks) faults.push(`${tasks} tasks and ${total} answers between ${asker.chatId} and ${id}`);
  }
  const told = (await Promise.all(all.map(({ id }) => linesOf(id))))
    .flat()
    .filter((line) => line.t === 'line' && line.text.startsWith('The task stopped')).length;
  // A task may stay unanswered if a chat was stopped or some chat holds a line saying the task
  // stopped. With neither, it vanished without a word.
  if (missing > 0 && told + stops === 0) faults.push(`${missing} tasks were never answered, and nobody told the owner`);
  // Read straight from the fake disk, where a file that was never written counts as an empty
  // inbox.
  const left = JSON.parse(world.disk.files.get('vaults/library/inbox') ?? '[]') as unknown[];
  if (left.length > 0) faults.push(`the inbox holds ${JSON.stringify(left).slice(0, 300)}`);
  return faults;
}

it('gives each task at most one answer and ends, whatever happens to the bots', async () => {
  setLang('en');
  // Plays seeds 0 to 59 and then the four listed ones, with the seed on both sides so that a
  // failure names it.
  for (const seed of [...Array(SEEDS).keys(), ...FAULTY]) expect([seed, await play(seed)]).toEqual([seed, []]);
}, 120_000);
