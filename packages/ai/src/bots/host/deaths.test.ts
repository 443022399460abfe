/*
 * Plays the same scripted day with a bot over and over, each time with the application dying or a
 * write failing at another point, and checks what is left at the end. `play` sends a message, lets
 * a job finish, creates a routine and moves the clock, and starts the process again whenever it
 * has died. It returns the names of the broken expectations and the number of writes. Each test
 * first plays an undisturbed day to learn that number, then one day for each write.
 */
import type { FauxResponseStep } from '@earendil-works/pi-ai';
import { type HostSnapshot, jobKey, sessionKey } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import { type Message, textOf } from '../../messages/index.ts';
import { calls, createWorld, isBroken, linesOf, newBot, type Process, says, settle } from './fake-world.ts';

beforeEach(() => setLang('en'));

/** Answers by what it reads, so that it can be asked at any point, and again. */
const model: FauxResponseStep = ({ messages }) => {
  const said = messages as Message[];
  const has = (words: string) => said.some((message) => message.role === 'user' && textOf(message).includes(words));
  // The later stages are tested first, because earlier messages stay in the transcript: once the
  // job's result has come, there is a tool result too, which alone would lead to "Done." again.
  if (has('Built.')) return says('It is built.');
  if (has('Read my mail')) return says('Two mails.');
  const hasActed = said.some(({ role }) => role === 'toolResult');
  return hasActed ? says('Done.') : calls('send_mail', { to: 'eve' });
};

/** A day with a bot, on which the application dies at its `deadly`th write. */
async function play(deadly: number, failing = 0): Promise<{ faults: string[]; writes: number }> {
  const world = createWorld();
  const start = () => world.start({ replies: Array.from({ length: 40 }, () => model) });
  let process: Process = await start();
  const { botId, chatId } = await newBot(process);
  // Writes made while setting up the bot are subtracted at the end, so the tests count only those
  // of the day itself.
  const before = world.writes();
  world.dieAt('', deadly);
  world.failAt(failing);

  const lines = () => linesOf(process, chatId);
  const snapshot = () => process.ask('host.snapshot') as Promise<HostSnapshot>;

  /** Answers what waits, and goes on with what was interrupted. */
  async function tend(): Promise<void> {
    for (const { card } of (await snapshot()).pending)
      await process.ask('cards.answer', { cardId: card.id, choice: card.kind === 'approval' ? 'once' : 'continue' });
    const { events } = await process.ask('chats.tail', { chatId });
    // Later lines overwrite earlier ones, so each run keeps its last status: one that was
    // interrupted and then finished isn't resumed again.
    const runs = new Map(events.flatMap((line) => (line.t === 'run' ? [[line.runId, line.status]] : [])));
    for (const [runId = '', status] of runs)
      if (status === 'interrupted') await process.answer('chat.resume', { chatId, runId });
    await settle();
  }

  /** The person starts the application again when it dies over this. */
  async function attempt(act: () => unknown): Promise<unknown> {
    const done = Promise.resolve(act()).catch(() => undefined);
    // A request to a process that died may never be answered, so the wait ends after two rounds of
    // settling. The result is then undefined, which `until` takes as "not yet".
    const result = await Promise.race([done, settle().then(settle)]);
    await settle();
    // `lines`, `snapshot` and `tend` read this variable at each call, so they reach the new
    // process without being made again.
    if (process.isDead()) process = await start();
    return result;
  }

  /** Does something until it shows in the chat. */
  async function until(words: string, act: () => unknown): Promise<void> {
    // Giving up after eight tries raises no error here; the checks at the end of the day show what
    // is missing.
    for (let tries = 0; tries < 8; tries++) {
      const isDone = await attempt(async () => {
        await tend();
        // Looks before it acts: if the last try took effect just before the process died, its line
        // is found and the act isn't repeated. Without this, a message could be sent twice.
        if ((await lines()).some((line) => line.startsWith(words))) return true;
        await act();
        return false;
      });
      if (isDone) return;
    }
  }

  await until('user Write to Eve', () => process.ask('chat.send', { chatId, text: 'Write to Eve' }));
  // Nothing more is asked for: answering cards and resuming runs in `tend` has to be enough to get
  // there.
  await until('text Done.', () => {});
  const { events } = await process.ask('chats.tail', { chatId });
  const key = jobKey(sessionKey(botId, chatId), events.at(-1)?.runId ?? '');
  await attempt(() => process.host.stopAll());
  await until('user ⟦', async () => {
    process.host.jobDone(key, 'make', 'Built.');
    await settle();
    await process.host.resumeAll();
  });
  await until('text It is built.', () => process.host.resumeAll());
  const routine = { botId, name: 'Mail', prompt: 'Read my mail', spec: { kind: 'every', minutes: 60 } } as const;
  await until('card routine', async () => {
    // The routine may have been stored although its creation was never confirmed, so it is created
    // only if there is none. Otherwise the clock moves on, and three such tries make up the 60
    // minutes of its schedule.
    if ((await snapshot()).routines.length === 0) await process.ask('routines.create', routine);
    else world.clock.advance(20 * 60_000);
  });
  await attempt(async () => {
    world.clock.advance(20 * 60_000);
    await settle();
    await tend();
  });

  const all = await lines();
  const count = (words: string) => all.filter((line) => line.startsWith(words)).length;
  const cards = (await process.ask('chats.tail', { chatId })).events.flatMap((line) =>
    line.t === 'card' && !isBroken(line.card) ? line.card.id : [],
  );
  const { pending, bots, routines } = await snapshot();
  // A death in the middle of sending can leave it open whether the mail went out, so no mail is
  // accepted too if exactly one "uncertain" card says so. An undisturbed day has two distinct
  // cards, and each uncertain one adds to that.
  const checks = {
    'the mail went out once': world.mails.length === 1 || (world.mails.length === 0 && count('card uncertain') === 1),
    'nothing was said twice': count('user Write') === 1 && count('user ⟦') === 1,
    'one result came': count('card routine') >= 1 && new Set(cards).size === 2 + count('card uncertain'),
    'nothing waits': pending.length === 0 && bots[0]?.state.phrase === undefined,
    'the routine ran once':
      routines.length === 1 && routines[0]?.runs.filter(({ status }) => status === 'ok').length === 1,
    'no run is left':
      process.host.summary().open === 0 && !routines[0]?.runs.some(({ status }) => status === 'running'),
  };
  const faults = Object.entries(checks).flatMap(([name, holds]) => (holds ? [] : name));
  return { faults, writes: world.writes() - before };
}

it('loses and repeats nothing of a day, wherever the application dies', async () => {
  const { faults, writes } = await play(0);
  expect(faults).toEqual([]);
  // The number of the write stands on both sides, so that a failure shows at which write the day
  // went wrong.
  for (let at = 1; at <= writes; at++) expect([at, (await play(at)).faults]).toEqual([at, []]);
});

it('works on after a write for which the disk had no room, wherever that was', async () => {
  const { writes } = await play(0);
  // A bot that can't record a mail doesn't send it, and a card may lack its line.
  const excused = ['the mail went out once', 'one result came'];
  // Here the process isn't made to die: `deadly` is 0 and only the write numbered `at` fails, so
  // the same process has to cope with it.
  for (let at = 1; at <= writes; at++) {
    const { faults } = await play(0, at);
    expect([at, faults.filter((fault) => !excused.includes(fault))]).toEqual([at, []]);
  }
});
