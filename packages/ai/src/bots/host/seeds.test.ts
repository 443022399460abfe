/*
 * Plays a hundred seeded random sequences of events against one bot on a fake host and expects
 * each to come to rest with nothing left over. A seed drives thirty events, among them messages,
 * card answers, clock jumps, injected faults and deaths of the process, and a dead process is
 * started again before the next one. After that the faults are cleared and eight rounds of
 * resuming and answering bring the work to its end. The checks read the host summary, a snapshot
 * and the mails that went out, and the names of those that failed are the result.
 */
import type { FauxResponseStep } from '@earendil-works/pi-ai';
import { type HostSnapshot, jobKey, sessionKey } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { expect, it } from 'vitest';
import { createChance } from '../../../../../tests/harness/chance.ts';
import { type Message, textOf } from '../../messages/index.ts';
import { calls, createWorld, newBot, type Process, says, settle } from './fake-world.ts';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const SEEDS = 100;

/** Does what the last message asks for, once. */
const model: FauxResponseStep = ({ messages }) => {
  const said = messages as Message[];
  const last = said.findLastIndex(({ role }) => role === 'user');
  // The wish must close the text: "mail 7" gives mail and "ask r" gives ask, while "hi 3" matches
  // nothing and is answered with plain text.
  const [, wish] = /(?:^|\n)(mail|ask) \w+$/.exec(textOf(said[last] ?? {})) ?? [];
  // A tool result after the last user message means the wish was acted on, so the next reply ends
  // the turn instead of calling the tool again.
  const hasActed = said.slice(last).some(({ role }) => role === 'toolResult');
  if (!wish || hasActed) return says('Done.');
  return wish === 'mail' ? calls('send_mail', { to: textOf(said[last]!) }) : calls('ask_owner');
};

async function play(seed: number): Promise<string[]> {
  const world = createWorld();
  const chance = createChance(seed);
  const start = () => world.start({ replies: Array.from({ length: 200 }, () => model) });
  let process: Process = await start();
  const { botId, chatId } = await newBot(process);
  let allowed = 0;
  let messages = 0;

  const snapshot = () => process.ask('host.snapshot') as Promise<HostSnapshot>;
  // The running number makes each text unique, as in "mail 0" and "ask 1". The mail is addressed
  // to that text, so two equal mails mean one message was acted on twice.
  const say = (words: string, mode?: 'steer') =>
    process.answer('chat.send', { chatId, text: `${words} ${messages++}`, ...(mode && { mode }) });
  const linesOf = async (chat: string) => (await process.ask('chats.tail', { chatId: chat })).events;

  async function answer(choose: (choices: string[]) => string): Promise<void> {
    for (const { card } of (await snapshot()).pending) {
      const choices = { approval: ['deny', 'once'], uncertain: ['continue', 'drop'] }[card.kind as string];
      const choice = choose(choices ?? ['answer', 'skip']);
      // Counted before the answer is sent, so an answer that gets lost still counts. The final
      // check therefore asks for at most this many mails, not exactly as many.
      if (choice === 'once') allowed++;
      await process.answer('cards.answer', { cardId: card.id, choice, extra: { answers: [['Now']] } });
    }
  }

  async function useRoutine(): Promise<void> {
    const [first] = await process.ask('routines.list');
    // These end in "r" instead of a number. A routine repeats its prompt, so its mails may be
    // equal and are left out of the check for duplicates.
    const prompt = ['mail r', 'hi r', 'ask r'][chance(3)]!;
    const routine = { botId, name: 'Routine', prompt, spec: { kind: 'every', minutes: 60 } };
    if (first) await process.answer('routines.runNow', { id: first.id });
    else await process.answer('routines.create', routine);
  }

  async function endJob(): Promise<void> {
    const runId = (await linesOf(chatId)).find((line) => line.runId)?.runId ?? '';
    process.host.jobDone(jobKey(sessionKey(botId, chatId), runId), 'make', 'Built.');
  }

  async function changeLibrary(): Promise<void> {
    await process.host.mount({ key: 'other', root: '/other' });
    await process.host.mount({ key: 'library', root: '/library' });
  }

  // The process is looked up when an event runs, so after a restart the same entries act on the
  // new one. Time also runs backwards here: chance(3) - 1 moves the clock by minus one, zero or
  // one day.
  const events: (() => unknown)[] = [
    () => say('mail'),
    () => say('ask'),
    () => say('hi'),
    () => say('and', 'steer'),
    () => answer((choices) => choices[chance(2)]!),
    useRoutine,
    endJob,
    changeLibrary,
    () => process.answer('chat.stop', { chatId }),
    () => process.host.stopAll(),
    () => process.host.resumeAll(),
    () => world.clock.advance(chance(90) * MINUTE),
    () => world.clock.set(world.clock.now() + (chance(3) - 1) * DAY),
    () => world.fill(true),
    () => world.fill(false),
    () => world.failAt(1 + chance(6)),
    () => world.dieAt('', 1 + chance(12)),
    () => process.die(),
    async () => {
      await process.host.quit();
      process.die();
    },
  ];

  // Needed before each restart as well as before the last rounds, or a fault meant for the dead
  // process could hit the start of the next.
  const heal = () => {
    world.fill(false);
    world.failAt(0);
    world.dieAt('', 0);
  };

  /** Another event may come before this one is over. */
  async function happen(event: () => unknown): Promise<void> {
    // Calling the event inside then turns a synchronous throw into a rejection too. Both are
    // swallowed, since a refused request is an ordinary part of such a day.
    const done = Promise.resolve()
      .then(event)
      .catch(() => {});
    // An event cut off by the death of its process may never finish, so the wait ends after two
    // settles at the latest.
    await Promise.race([done, settle().then(settle)]);
    if (chance(3) > 0) await settle();
    if (!process.isDead()) return;
    heal();
    process = await start();
    await settle();
  }

  for (let i = 0; i < 30; i++) await happen(events[chance(events.length)]!);

  // From here on nothing more goes wrong, and the owner takes care of everything.
  heal();
  // A routine left on would start new runs as the clock moves on, and the rounds below might not
  // come to rest.
  for (const { id } of (await snapshot()).routines)
    await happen(() => process.ask('routines.update', { id, patch: { enabled: false } }));
  // Several rounds are needed because a resumed run can ask a new card, and an answered card can
  // let a run go on to its next step.
  for (let i = 0; i < 8; i++) {
    await happen(() => process.host.resumeAll());
    await happen(() => answer(([first]) => first!));
    await happen(async () => {
      for (const { id } of (await snapshot()).chats) {
        const runs = (await linesOf(id)).flatMap((line) =>
          line.t === 'run' ? [[line.runId, line.status] as const] : [],
        );
        // The map keeps the last status of each run: running followed by interrupted leaves
        // interrupted, and only such runs are resumed.
        for (const [runId, status] of new Map(runs))
          if (status === 'interrupted') await process.answer('chat.resume', { chatId: id, runId });
      }
    });
    await happen(() => world.clock.advance(MINUTE));
  }

  const { pending, bots, routines } = await snapshot();
  const mails = world.mails.filter((mail) => !mail.endsWith(' r'));
  const checks = {
    'every run has ended': process.host.summary().open === 0,
    'no card waits': pending.length === 0 && bots[0]?.state.phrase === undefined,
    'every routine is settled': routines.every(({ runs }) => runs.every(({ status }) => status !== 'running')),
    'no mail went out twice': new Set(mails).size === mails.length,
    'every mail was allowed': world.mails.length <= allowed,
  };
  return Object.entries(checks).flatMap(([name, holds]) => (holds ? [] : name));
}

it('ends every day in order, whatever happened on it', async () => {
  setLang('en');
  // The seed stands on both sides so that a failure shows which one to play again.
  for (let seed = 0; seed < SEEDS; seed++) expect([seed, await play(seed)]).toEqual([seed, []]);
}, 120_000);
