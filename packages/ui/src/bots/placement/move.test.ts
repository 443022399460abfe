/*
 * Checks the order of requests when a bot moves from one computer to another, and what is undone
 * when a step fails. Each case gives the errors that the two fake computers answer with, and lists
 * the calls expected from both. Crypto, timing and error codes are those of the real
 * `moveBotToHost`.
 */
import type { BotCard } from '@lumivane/core/bots';
import { expect, it } from 'vitest';
import { type MoveHost, moveBotToHost } from './move.ts';

/**
 * Its host id matches the fake `desk`, which makes that one the owner as long as it may give bots
 * away.
 */
const bot = (id: string) => ({ id, host: { id: 'desk-id', name: 'Desk', epoch: 1 } }) as BotCard;

/** Two computers that answer as the table says, and what they were asked. */
function computers(answers: Record<string, string>, mayGive = true) {
  const asked: string[] = [];
  const host = (key: string): MoveHost => ({
    key,
    id: `${key}-id`,
    name: key,
    mayGive,
    async ask(method) {
      asked.push(`${key} ${method}`);
      // Keyed by computer and method, as in `lap bots.claim`; whatever isn't in the table
      // succeeds.
      const error = answers[`${key} ${method}`];
      if (error) throw new Error(error);
      // An empty snapshot says that the bot never arrived, which is what leads to the undo.
      return method === 'host.snapshot' ? { bots: [] } : method;
    },
    reachable: async () => {},
  });
  return { asked, hosts: [host('desk'), host('lap')] };
}

it.each([
  ['a bot whose computer answers', {}, true, ['desk bots.release', 'lap bots.claim'], undefined],
  ['a bot whose computer is away', {}, false, ['lap bots.claim'], undefined],
  [
    'back when the other one is gone',
    { 'lap bots.claim': 'offline: closed' },
    true,
    ['desk bots.release', 'lap bots.claim', 'desk bots.unrelease'],
    /lap/,
  ],
  [
    'back when the other one turns out not to have it',
    { 'lap bots.claim': 'unsure: ' },
    true,
    ['desk bots.release', 'lap bots.claim', 'lap host.snapshot', 'desk bots.unrelease'],
    /lap/,
  ],
  ['nothing that is refused', { 'desk bots.release': 'conflict: busy' }, true, ['desk bots.release'], /busy/],
])('moves %s', async (name, answers, mayGive, expected, error) => {
  const { asked, hosts } = computers(answers, mayGive);
  // The case's name is the bot's id, so the count of attempts, kept by bot across the module,
  // starts anew for each case.
  const moved = moveBotToHost(bot(name), hosts, 'lap');
  if (error) await expect(moved).rejects.toThrow(error);
  else await moved;
  // After an `unsure` answer the move rejects first, and looks and undoes in the background.
  // Waiting one timer turn lets those calls be recorded.
  await new Promise((resolve) => setTimeout(resolve));
  expect(asked).toEqual(expected);
});
