/*
 * A delegated result must survive the death of the application at any of its writes, without being
 * lost or told twice. deliver runs one such delivery, lets the application die at a chosen write,
 * starts it again on the same world and counts how often the result stands in the chat and in what
 * the model was given. The test repeats this for one write after another until a delivery gets
 * through alive.
 */
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import { type Message, textOf } from '../../../messages/index.ts';
import { createWorld, newBot, type Process, says, settle } from '../fake-world.ts';
import type { DelegationReport } from '../options.ts';

beforeEach(() => setLang('en'));

const RESULT = 'Zarize turn finished\nTwo bugs found';

/** The application dies as it is about to write for the n-th time while a result arrives. */
async function deliver(time: number) {
  const world = createWorld();
  let known = '';
  let isTaken = false;
  let report: DelegationReport | undefined;
  let owed: { runId: string; botId: string; chatId: string } | undefined;
  const start = (): Promise<Process> =>
    world.start({
      toolset: undefined,
      replies: Array.from({ length: 20 }, () => ({ messages }) => {
        // Overwritten with every request to the model, so in the end it holds what the bot knew in
        // its last turn.
        known = (messages as Message[]).map((message) => textOf(message)).join('\n');
        return says('Noted');
      }),
      tools: (_, given) => {
        report = given;
        return {};
      },
      // The sender offers the result again after a restart until it has been acknowledged, and
      // only to the bot and chat it belongs to.
      pendingZarize: (_, botId, chatId) =>
        !owed || isTaken || owed.botId !== botId || owed.chatId !== chatId
          ? []
          : [{ runId: owed.runId, session: 'abcd1234', receipt: 'r', text: RESULT, acknowledge: take }],
    });
  const take = () => {
    isTaken = true;
  };

  const first = await start();
  const { botId, chatId } = await newBot(first);
  await first.ask('chat.send', { chatId, text: 'Find bugs' });
  await settle();
  const { events } = await first.ask('chats.tail', { chatId });
  const runId = events.find((line) => line.runId)!.runId!;
  owed = { runId, botId, chatId };
  world.dieAt('', time);
  // Not awaited, because the application may die before this settles. Only a report that was taken
  // is acknowledged.
  void report!({ id: runId, botId, chatId }, 'abcd1234', RESULT, true, 'r').then((took) => took && take());
  await settle();
  const died = first.isDead();
  world.dieAt('', 0);
  const next = died ? await start() : first;
  await settle();
  // A run that broke off waits for the owner. The next one knows what it knew.
  await next.ask('chat.send', { chatId, text: 'And?' });
  await settle();
  const lines = (await next.ask('chats.tail', { chatId })).events;
  return {
    died,
    lines: lines.filter((line) => line.t === 'line' && line.receipt === 'r').length,
    heard: known.split('Two bugs').length - 1,
  };
}

it('a delegated result reaches its chat and its bot once, whenever the application dies', async () => {
  let time = 1;
  for (let died = true; died; time++) {
    const result = await deliver(time);
    // The field died is compared with itself; together with time it only shows in a failure which
    // attempt it was.
    expect({ time, ...result }).toEqual({ time, died: result.died, lines: 1, heard: 1 });
    died = result.died;
  }
  // The loop adds one after the attempt that survives, so more than 5 means that at least the
  // first four writes were tried as a point of death.
  expect(time).toBeGreaterThan(5);
});
