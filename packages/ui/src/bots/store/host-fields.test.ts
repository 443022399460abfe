/*
 * Checks how the fields of several computers merge into one list. Events are folded into fields as
 * for a real host, then merged under the keys local and link. One test follows a bot that both
 * computers know as it changes hands, the other compares objects by identity across two merges.
 */
import type { BotListEntry, HostEvent, PendingCard } from '@lumivane/core/bots';
import { expect, it } from 'vitest';
import { createMerging, type HostFields, noFields, reduceHost } from './host-fields.ts';

const bot = (id: string, mine: boolean, runs = 0): HostEvent =>
  ({ t: 'bot', seq: 1, bot: { id, name: id }, mine, state: { runs } }) as unknown as HostEvent;
const chat = (id: string, botId: string): HostEvent =>
  ({ t: 'chat', seq: 1, chat: { id, botId } }) as unknown as HostEvent;
const all = (...events: HostEvent[]): HostFields => events.reduce(reduceHost, noFields);

it('shows a bot that two computers know as the one’s that runs it, with that one’s chats', () => {
  const merge = createMerging();
  // Both computers list b_b, but only the other one has it as mine, so its entry wins there with
  // closeness 2 against 0.
  const here = all(bot('b_a', true), bot('b_b', false), chat('old', 'b_b'), chat('a', 'b_a'));
  const there = all(bot('b_b', true), bot('b_c', true), chat('new', 'b_b'), chat('group', 'b_group'));
  const pending = [{ botId: 'b_b', chatId: 'new', card: { id: 'card' } }] as PendingCard[];
  const both = merge([
    ['local', { ...here, pending: [{ ...pending[0]!, chatId: 'old' }] }],
    ['link', { ...there, pending }],
  ]);
  expect(both.via).toEqual({ b_a: 'local', b_b: 'link', b_c: 'link' });
  // The chat old falls out because b_b is reached through link. The group chat stays, as it is not
  // tied to the computer of any bot.
  expect([Object.keys(both.chats).sort(), both.pending]).toEqual([['a', 'group', 'new'], pending]);
  // It moves here: nothing of the other computer's shows any more.
  const moved = merge([
    ['local', reduceHost(here, bot('b_b', true))],
    ['link', reduceHost(there, bot('b_b', false))],
  ]);
  expect([moved.via.b_b, moved.bots.b_b?.mine, 'old' in moved.chats, 'new' in moved.chats]).toEqual([
    'local',
    true,
    true,
    false,
  ]);
});

it('keeps what an event does not change the same, so that nothing else is drawn anew', () => {
  // Both merges must use the same function, since it holds the results that the second is compared
  // with.
  const merge = createMerging();
  const here = all(bot('b_a', true), chat('a', 'b_a'));
  const there = all(bot('b_c', true), chat('c', 'b_c'));
  const before = merge([
    ['local', here],
    ['link', there],
  ]);
  const after = merge([
    ['local', reduceHost(here, bot('b_a', true, 1))],
    ['link', there],
  ]);
  expect((after.bots.b_a as BotListEntry).state.runs).toBe(1);
  // Only the run count differs, so via has the same content and the earlier objects are handed out
  // again.
  expect([after.via === before.via, after.chats === before.chats, after.pending === before.pending]).toEqual([
    true,
    true,
    true,
  ]);
});
