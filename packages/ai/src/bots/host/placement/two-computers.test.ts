/*
 * Plays random histories of one bot on two simulated computers and collects the promises that were
 * broken. Each seed draws sixty events, among them messages, moves, syncs, passing time, failures
 * and deaths, and checks after each that the two don't both run the bot. Then faults are cleared,
 * ownership is settled and open work is finished, because only a quiet end state can be compared
 * with what was accepted. The closures inside play share the current code, the message counter and
 * the count of slow calls.
 */
import type { FauxResponseStep } from '@earendil-works/pi-ai';
import type { HostSnapshot } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { expect, it } from 'vitest';
import { createChance } from '../../../../../../tests/harness/chance.ts';
import { type Message, textOf } from '../../../messages/index.ts';
import { createComputers, type FakeComputer } from '../fake-computers.ts';
import { calls, newBot, says, settle } from '../fake-world.ts';

const MINUTE = 60_000;
const SEEDS = 40;

/** Sends a mail for each message that asks for one. */
const model: FauxResponseStep = ({ messages }) => {
  const said = messages as Message[];
  const last = said.findLastIndex(({ role }) => role === 'user');
  // The wish must be the last line, though other lines may stand before it. 'mail 7' gives the
  // wish 'mail 7', while 'Look around' gives none and is answered with 'Done.'.
  const [, wish] = /(?:^|\n)(mail \d+)$/.exec(textOf(said[last] ?? {})) ?? [];
  // Looks only from the last user message on. Without this the model would call for the same mail
  // again after each tool result.
  const hasActed = said.slice(last).some(({ role }) => role === 'toolResult');
  return wish && !hasActed ? calls('send_mail', { to: wish }) : says('Done.');
};

/** Two computers between which a bot moves, while sync is late and either of them may die. Answers what has gone wrong. */
async function play(seed: number): Promise<string[]> {
  const chance = createChance(seed);
  const { computers, sync } = createComputers('desk', 'lap');
  const [desk, lap] = computers as [FakeComputer, FakeComputer];
  // Every reply is the same function, which reads the conversation, so it doesn't matter how many
  // were used up before a restart.
  const replies = Array.from({ length: 300 }, () => model);
  const app = (computer: FakeComputer) => computer.app(replies);
  const faults = new Set<string>();
  const first = await app(desk);
  const { botId, chatId } = await newBot(first);
  const spec = { kind: 'every', minutes: 60 } as const;
  await first.ask('routines.create', { botId, name: 'Look', prompt: 'Look around', spec });
  await app(lap);
  await sync();
  const accepted: string[] = [];
  let code = '';
  // Numbers both mails and tokens and also counts refused ones, so no text or token occurs twice.
  // The checks for duplicates at the end rest on this.
  let messages = 0;
  let locking = 0;

  const snapshotOf = async (computer: FakeComputer) =>
    (await (await app(computer)).ask('host.snapshot')) as HostSnapshot;
  const entryOn = async (computer: FakeComputer) => (await snapshotOf(computer)).bots[0];
  const either = () => computers[chance(2)]!;

  async function say(computer: FakeComputer): Promise<void> {
    const text = `mail ${messages++}`;
    const { ok } = await (await app(computer)).answer('chat.send', { chatId, text });
    // Only a confirmed message is owed to the owner. One that was stored while its answer got lost
    // may turn up in the chat without being a fault.
    if (ok) accepted.push(text);
  }

  async function answer(computer: FakeComputer): Promise<void> {
    const process = await app(computer);
    for (const { card } of (await snapshotOf(computer)).pending)
      await process.answer('cards.answer', { cardId: card.id, choice: card.kind === 'approval' ? 'once' : 'continue' });
  }

  /** Whether the bot was last on this computer, as its owner knows. */
  async function wasHere(computer: FakeComputer): Promise<boolean> {
    const epochs = (await Promise.all(computers.map(entryOn))).map((entry) => entry?.bot.host.epoch ?? 0);
    // With epochs 2 and 3 only the second computer passes. After a sync both may show 3 and both
    // pass, and then the request itself has to sort it out.
    return epochs[computers.indexOf(computer)] === Math.max(...epochs);
  }

  async function handOver(computer: FakeComputer): Promise<void> {
    if (!(await wasHere(computer))) return;
    const process = await app(computer);
    locking++;
    const given = await process.answer('bots.handOver', { id: botId }).finally(() => locking--);
    if (given.ok) code = (given.result as { code: string }).code;
  }

  /** Its owner uses a code once, and takes a bot back where it was last, after a look at the other computer. */
  const isFree = async () => (await Promise.all(computers.map(entryOn))).every((entry) => !entry?.mine);

  async function takeOver(computer: FakeComputer): Promise<void> {
    if (!(await isFree())) return;
    const process = await app(computer);
    locking++;
    await process.answer('bots.takeOver', { id: botId, code }).finally(() => locking--);
  }

  /** What a page does that reaches both computers, and which may be closed on the way. */
  async function moveDirectly(from: FakeComputer): Promise<void> {
    const to = from === desk ? lap : desk;
    const token = `t${messages++}`;
    const target = { id: to.name, name: to.name };
    const pack = await (await app(from)).answer('bots.release', { id: botId, to: target, token });
    // One time in four the page closes here, which leaves the bot released and claimed by nobody
    // until it is taken back.
    if (!pack.ok || chance(4) === 0) return;
    // The copy keeps the two computers from sharing objects, as two real ones couldn't.
    const copy = JSON.parse(JSON.stringify(pack.result));
    await (await app(to)).answer('bots.claim', { id: botId, pack: copy });
  }

  async function takeBack(computer: FakeComputer): Promise<void> {
    if (!(await wasHere(computer)) || !(await isFree())) return;
    // A bot that is taken back gets a new epoch and its parcel is removed, so the owner gives up
    // the old code.
    code = '';
    await (await app(computer)).answer('bots.unrelease', { id: botId });
  }

  const heal = ({ fill, failAt, dieAt }: FakeComputer) => {
    fill(false);
    failAt(0);
    dieAt('', 0);
  };

  // An event is drawn by its place in the list, so one that stands twice is twice as likely: say
  // has 2 chances in 21, handOver 1. Three steps of the clock make the routine's hour.
  const events: ((computer: FakeComputer) => unknown)[] = [
    say,
    say,
    answer,
    answer,
    handOver,
    takeOver,
    takeOver,
    moveDirectly,
    moveDirectly,
    takeBack,
    (one) => sync(one),
    (one) => sync(one),
    () => sync(),
    () => sync(),
    () => computers.map(({ clock }) => clock.advance(20 * MINUTE)),
    () => computers.map(({ clock }) => clock.advance(20 * MINUTE)),
    ({ fill }) => fill(true),
    ({ failAt }) => failAt(1 + chance(20)),
    ({ dieAt }) => dieAt('', 1 + chance(30)),
    ({ die }) => die(),
    heal,
  ];

  // Errors are swallowed because refused writes and dying computers belong to the play; what
  // counts is the state they leave.
  async function happen(event: () => unknown): Promise<void> {
    const done = Promise.resolve()
      .then(event)
      .catch(() => {});
    let isDone = false;
    void done.then(() => (isDone = true));
    // The lock of a parcel takes real time.
    const isLocking = () => locking > 0 && computers.every(({ isRunning }) => isRunning());
    // An event may hang for good, for instance when its computer died, so it gets three rounds and
    // the play moves on, perhaps with the event still under way. Only a running lock on two living
    // computers is waited for longer.
    for (let rounds = 0; !isDone && (rounds < 3 || isLocking()); rounds++) await settle();
    await settle();
    for (const computer of computers)
      if (!computer.isRunning()) {
        // A call that died with its computer may not come back to lower the count, and a count
        // left above zero could keep the loop above waiting.
        locking = 0;
        // Comes before the start, or a fault that is still set could strike the start as well.
        heal(computer);
        await app(computer);
      }
    await settle();
  }

  let here = await Promise.all(computers.map(entryOn));
  for (let i = 0; i < 60; i++) {
    const act = events[chance(events.length)]!;
    const home = computers.find((_, n) => here[n]?.mine);
    // With the bot on desk, desk is picked three times in four outright and half of the remaining
    // times, 7 in 8 in all. Without a home it is even.
    const computer = (chance(4) > 0 && home) || either();
    await happen(() => act(computer));
    here = await Promise.all(computers.map(entryOn));
    // Checked after each event, since a later sync could hide that both ran it for a while.
    if (here.every((entry) => entry?.mine)) faults.add('both run it');
  }

  // From here on nothing more goes wrong, and the owner takes care of everything.
  for (const computer of computers) heal(computer);
  for (let i = 0; i < 4; i++) await happen(() => sync());
  // The bot may be between computers now. Then exactly one must still offer to take it back: with
  // none it would be lost, with two it could run twice.
  if (!(await Promise.all(computers.map(entryOn))).some((entry) => entry?.mine)) {
    const entries = await Promise.all(computers.map(entryOn));
    const given = computers.filter((_, i) => entries[i]?.handover === 'given');
    if (given.length !== 1) faults.add(`${given.length} computers offer to take it back`);
    else await happen(() => takeBack(given[0]!));
  }
  await happen(() => sync());
  const entries = await Promise.all(computers.map(entryOn));
  const home = computers.filter((_, i) => entries[i]?.mine);
  if (home.length !== 1) return [...faults, `${home.length} computers run it`];
  const [last] = home as [FakeComputer];
  // Several rounds, because an answered card or a resumed run can lead to a further card.
  for (let i = 0; i < 6; i++) {
    await happen(() => answer(last));
    await happen(async () => {
      const process = await app(last);
      const { events: lines } = await process.ask('chats.tail', { chatId });
      // A later line replaces an earlier one with the same run id, so a run that was interrupted
      // and then done isn't resumed.
      const runs = new Map(lines.flatMap((line) => (line.t === 'run' ? [[line.runId ?? '', line.status]] : [])));
      for (const [runId, status] of runs)
        if (status === 'interrupted') await process.answer('chat.resume', { chatId, runId });
    });
  }

  const process = await app(last);
  const { chats, routines, pending } = await snapshotOf(last);
  const said: string[] = [];
  for (const { id, botId: owner } of chats)
    if (owner === botId)
      for (const line of (await process.ask('chats.tail', { chatId: id, limit: 2000 })).events)
        if (line.t === 'user' && !line.auto) said.push(line.text);
  // Mails of both computers are put together, so one that went out once on each counts as sent
  // twice.
  const mails = computers.flatMap((computer) => computer.mails);
  const due = routines.flatMap(({ runs }) =>
    runs.flatMap(({ scheduledAt, status }) =>
      status === 'skipped' || status === 'interrupted' ? [] : (scheduledAt ?? []),
    ),
  );
  if (accepted.some((text) => !said.includes(text))) faults.add('a message is lost');
  // Texts are unique when sent, so a set smaller than the list means a repeat: 'mail 4' twice
  // gives 1 against 2.
  if (new Set(said).size < said.length) faults.add('a message stands twice');
  if (new Set(mails).size < mails.length) faults.add('a mail went out twice');
  if (routines.length !== 1 || !routines[0]?.enabled) faults.add('the routine is lost');
  if (new Set(due).size < due.length) faults.add('the routine ran twice');
  if (pending.length > 0 || process.host.summary().open > 0) faults.add('something is still open');
  return [...faults];
}

it('runs a bot on one of two computers, whatever happens while it moves', async () => {
  setLang('en');
  // The seed stands on both sides so that a failure shows which history to play again.
  for (let seed = 0; seed < SEEDS; seed++) expect([seed, await play(seed)]).toEqual([seed, []]);
}, 300_000);
