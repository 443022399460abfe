/*
 * Plays lives of the application one after another over one world and gives back what went wrong.
 * One way sends a fixed row of messages and dies at given points; the other draws events, deaths
 * and disk trouble from a seed. Both kill each life before the next begins and end in a last life
 * without deaths, in which waiting cards are answered and interrupted runs resumed. Then the files
 * on the disk, the acts and what the models were told are held against each other, and an empty
 * list means that they agree.
 */
import type { BotChatCard } from '@lumivane/core/bots';
import type { Message } from '../../messages/index.ts';
import { BOT, createLife, inspect, type Life, type LifeOptions } from './life.ts';
import { createWorld, doubtsOf, judgeActs, stepsOf, type World } from './world.ts';

/**
 * Cards and transcripts are looked up in these chats alone, so a message sent to another chat
 * would have its cards unanswered and its steps unchecked.
 */
const CHATS = ['one', 'two'];
const MOST_ROUNDS = 60;

/** Lets everything happen that can happen by itself. */
export type Settle = () => Promise<void>;

/** The cards that the owner sees waiting. */
async function openCards(world: World): Promise<BotChatCard[]> {
  const cards = new Map<string, BotChatCard>();
  for (const chat of CHATS)
    for (const line of await inspect(world).chats.events(BOT, chat)) {
      // The chat is replayed: a card line sets the card and each later update is laid over it, so
      // a card that opened as pending and was patched to another status drops out at the end. An
      // update without a known card is skipped.
      if (line.t === 'card') cards.set(line.card.id, line.card);
      const card = line.t === 'card_update' && cards.get(line.cardId);
      if (card && line.t === 'card_update') cards.set(card.id, { ...card, ...line.patch } as BotChatCard);
    }
  return [...cards.values()].filter(({ status }) => status === 'pending');
}

const yesTo = ({ kind }: BotChatCard) => {
  if (kind === 'approval') return 'once';
  return kind === 'uncertain' ? 'continue' : 'answer';
};

/** The faults end, and the owner sees to everything. Gives what is wrong after that. */
async function finish(world: World, settle: Settle, log?: LifeOptions['log']): Promise<string[]> {
  const life = createLife(world, { log });
  const store = inspect(world);
  await life.mount();
  for (let round = 0; ; round++) {
    await settle();
    const cards = await openCards(world);
    for (const card of cards) {
      const isTaken = await life.answer(card, yesTo(card));
      // An answer may be refused because the card was settled since the list was read. The cards
      // are therefore read again, and it is a fault only if this one is still pending.
      if (!isTaken && (await openCards(world)).some(({ id }) => id === card.id))
        return [`a ${card.kind} card waits for nobody: ${card.id}`];
    }
    const interrupted = await store.runs.list({ status: ['interrupted'] });
    for (const { run } of interrupted) await life.resume(run.id);
    // Both lists were read before this round's answers and resumes, so a round that had something
    // to do is followed by another, and the loop ends only after a settle that left nothing
    // waiting.
    if (cards.length + interrupted.length === 0) break;
    if (round > MOST_ROUNDS) return ['it never comes to an end'];
  }
  life.clock.advance(60_000);
  await settle();

  const faults = [...world.faults, ...judgeActs(world)];
  const open = await store.runs.open();
  faults.push(...open.map(({ run }) => `run ${run.id} has not ended: ${run.status}`));
  faults.push(
    ...life
      .runs()
      .running()
      .map((id) => `run ${id} still has its chat`),
  );
  for (const chat of CHATS) {
    const lines = await store.chats.events(BOT, chat);
    const transcript = (await store.chats.transcript(BOT, chat)) as Message[] | null;
    // Besides finding the steps, this adds what the transcript says of its calls to world.claims.
    // That is why the acts are judged once more at the end, where the set removes what both
    // judgements found.
    const steps = stepsOf(transcript ?? [], world.claims);
    // Of "do 3 and do 13" it takes 3. Both numbers stand in one text, so the first is enough to
    // show whether the bot got it.
    const asked = lines.flatMap((line) => (line.t === 'user' ? [Number(/\d+/.exec(line.text)?.[0])] : []));
    faults.push(...asked.filter((step) => !steps.has(step)).map((step) => `the bot never heard of step ${step}`));
    // A later pair replaces an earlier one, so the last status shown for a run is what counts. A
    // run that was never shown gives undefined and is a fault as well.
    const shown = new Map(lines.flatMap((line) => (line.t === 'run' && line.runId ? [[line.runId, line.status]] : [])));
    for (const { run } of await store.runs.list())
      if (run.chatId === chat && shown.get(run.id) !== run.status)
        faults.push(`run ${run.id} is ${run.status}, but shown as ${shown.get(run.id)}`);
  }
  return [...new Set([...faults, ...judgeActs(world)])];
}

async function orDeath(life: Life, work: Promise<unknown>): Promise<void> {
  // After a death the work may stay pending for good, so waiting for it alone would hang.
  await Promise.race([work, life.died]);
}

/** One message after another, each step answered, with a death before the given writes or acts of each life. */
export async function playDeaths(
  deaths: readonly number[],
  settle: Settle,
): Promise<{ faults: string[]; points: number; doubts: number }> {
  const world = createWorld();
  let points = 0;
  // Deaths of [5] make two lives: the first dies before its fifth write or act, the second has no
  // death. Only the first sends messages, the later ones mount what it left.
  for (const [index, diesAt] of [...deaths, Number.POSITIVE_INFINITY].entries()) {
    const life = createLife(world, { diesAt });
    async function play(): Promise<void> {
      if (index > 0) return life.mount();
      // The remainders by 5 reach different paths: 0 and 10 are allowed, 1 and 11 need approval, 3
      // and 13 become drafts, 4 and 14 ask the owner.
      for (const step of [0, 1, 3, 4]) {
        await life.message('one', `do ${step} and do ${step + 10}`);
        await settle();
        for (const card of await openCards(world)) {
          await life.answer(card, yesTo(card));
          await settle();
        }
      }
    }
    await orDeath(life, play());
    life.kill();
    // Each life overwrites the count, so the caller gets that of the last one. Without deaths this
    // is the whole play, and the test then tries a death at each number from 1 up to it.
    points = life.points();
  }
  const faults = await finish(world, settle);
  return { faults, points, doubts: doubtsOf(world).length };
}

/** A seed chooses what happens to the bots, and when it goes wrong. */
export async function playSeed(seed: number, settle: Settle, log?: LifeOptions['log']): Promise<string[]> {
  const world = createWorld();
  let state = seed * 7919 + 1;
  // Seed 0 starts at state 1 and first draws 48271, which leaves 1 by 3 and so makes two lives.
  // The next state, 182605794, leaves 144 by 150, so the first life dies before write or act 145.
  // The products stay below 2^53 and are therefore exact.
  const random = (below: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
  // An empty list still takes a draw and gives undefined; a remainder by 0 would be NaN.
  const pick = <Item>(items: readonly Item[]): Item | undefined => items[random(items.length || 1)];
  let step = 0;

  for (let lives = 1 + random(3); lives > 0; lives--) {
    let isFull = false;
    // Holds the release of each act that was held back, about one in three. A released one stays
    // in the set, as calling it again does nothing.
    const slow = new Set<() => void>();
    const life = createLife(world, {
      diesAt: 1 + random(150),
      isFull: () => isFull,
      delay: () => (random(3) === 0 ? new Promise<void>((go) => slow.add(go)) : Promise.resolve()),
      log,
    });
    const store = inspect(world);
    const toggleDisk = () => {
      isFull = !isFull;
    };
    const events: [weight: number, name: string, event: () => Promise<unknown> | unknown][] = [
      [6, 'message', () => life.message(pick(CHATS)!, `do ${++step}`)],
      [2, 'routine', () => life.message(pick(CHATS)!, `do ${++step}`, 'routine')],
      [
        8,
        'answer',
        async () => {
          const card = pick(await openCards(world));
          if (card) await life.answer(card, random(4) === 0 && card.kind === 'approval' ? 'deny' : yesTo(card));
        },
      ],
      [2, 'steer', () => life.runs().steer(pick(life.runs().running()) ?? '', { text: `do ${++step}` })],
      [2, 'cancel', async () => life.runs().cancel(pick(await store.runs.open())?.run.id ?? '')],
      [1, 'stop all', () => life.runs().stopAll()],
      [2, 'resume all', () => life.go()],
      [1, 'other library', () => life.remount()],
      [2, 'time', () => life.wait(random(40))],
      [1, 'clock', () => life.clock.set(life.clock.now() + (random(3) - 1) * 86_400_000)],
      [1, 'disk', () => toggleDisk()],
      [3, 'slow call', () => slow.forEach((go) => void go())],
    ];
    // Each event stands in the bag as often as its weight. The weights add up to 31, so an answer
    // comes up 8 times in 31 and a full stop once.
    const bag = events.flatMap(([weight, ...event]) => Array.from({ length: weight }, () => event));

    async function play(): Promise<void> {
      await life.mount();
      for (let count = 10 + random(20); count > 0; count--) {
        const [name, event] = pick(bag)!;
        log?.('---', name);
        // The owner may act again before anything has come of it.
        const done = Promise.resolve(event()).catch((error) => log?.(name, String(error)));
        if (random(3) > 0) await settle();
        else await Promise.race([done, settle()]);
      }
      // Disk and held acts are freed before the orderly close that may follow, so that it does not
      // have to wait for them.
      isFull = false;
      for (const go of slow) go();
    }
    await orDeath(life, play());
    // About half of the lives close in order, the others are cut off in the middle of their work.
    if (random(2) === 0) await orDeath(life, life.runs().close());
    life.kill();
    // The next life starts at the time that this one reached, jumps of its clock included.
    world.time = life.clock.now();
  }
  return finish(world, settle, log);
}
