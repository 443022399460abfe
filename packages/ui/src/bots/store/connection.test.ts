/*
 * Holds back the snapshots of two overlapping greetings and answers the later one first. The late
 * answer of the first must not replace the bots that the second has brought.
 */
import type { BotListEntry, HostSnapshot } from '@lumivane/core/bots';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { useBotsHere } from '../presence.ts';
import { connectBots } from './connection.ts';
import { useBotsStore } from './store.ts';

it('keeps the bots of a library opened meanwhile, also when an earlier greeting is answered last', async () => {
  const answers: ((snapshot: Partial<HostSnapshot>) => void)[] = [];
  // Only the snapshots wait for the test to answer them; other requests are answered at once.
  const rpc = async (method: string) =>
    method === 'host.snapshot' ? new Promise((answer) => answers.push(answer)) : { seq: 1 };
  useAppStore.setState({ platform: { bots: { rpc, on: () => () => {} } } as unknown as Platform });
  // Without true the second call would get the first greeting's promise back and ask for no
  // snapshot of its own.
  const greetings = [connectBots(), connectBots(true)];
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  const about: Partial<HostSnapshot> = { chats: [], routines: [], pending: [], host: 'ok' };
  const ada = { bot: { id: 'b_ada' } } as BotListEntry;
  answers[1]!({ ...about, bots: [ada], seq: 2 });
  await greetings[1];
  answers[0]!({ ...about, bots: [], seq: 1 });
  await greetings[0];
  expect(Object.keys(useBotsStore.getState().bots)).toEqual(['b_ada']);
  // Their cards then show over the page.
  expect(useBotsHere.getState().here).toBe(true);
});
