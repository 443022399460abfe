/*
 * Checks which answer the journal gives a caller for the last number it saw: nothing, the same
 * state, the missed wires or a snapshot. Wires are built by small helpers and recorded under the
 * key 'a', mostly with epoch 0.
 */
import type { Wire } from '@lumivane/core/channels';
import { expect, it } from 'vitest';
import { createChatJournal } from './journal.ts';

const full = (ver: number, msgs: string[]): Wire => ({ sender: 's', ver, base: ver - 1, mode: 'full', from: 0, msgs });
const delta = (ver: number, from: number, message: string): Wire => ({ ...full(ver, [message]), mode: 'delta', from });
const none = { rev: 0, none: true };

function journalOf(limits: Parameters<typeof createChatJournal>[0], ...wires: Wire[]) {
  // With epoch 0 the numbers are plain counts: 1, 2, 3. A case can still set its own epoch.
  const journal = createChatJournal({ epoch: 0, ...limits });
  for (const wire of wires) journal.record('a', wire);
  return journal;
}

it('gives a caller exactly what it missed', () => {
  const wires = [full(1, ['u1', 'a1']), delta(2, 1, 'a2'), delta(3, 1, 'a3')];
  const journal = journalOf({}, ...wires);
  expect(journal.since('b', 0)).toEqual(none);
  expect(journal.since('a', 3)).toEqual({ rev: 3, same: true });
  expect(journal.since('a', 1)).toEqual({ rev: 3, wires: [2, 3].map((rev) => ({ rev, wire: wires[rev - 1] })) });
  // A full wire replaces the retained ones, so even a caller at 0 gets just number 4.
  journal.record('a', full(4, ['u1']));
  expect(journal.since('a', 0)).toMatchObject({ wires: [{ rev: 4 }] });
});

it.each([
  ['too far behind', { wires: 3 }, 2],
  ['behind wires that were too large to keep', { bytes: 10 }, 8],
  ['ahead of the journal', {}, 50],
  ['from another run', { epoch: 8 }, 7_000_000_001],
])('gives a snapshot to a caller %s', (_, limits, last) => {
  // Each delta replaces the message at index 1, so of these only a8 remains; the ninth wire then
  // appends u2 at index 2.
  const streamed = [2, 3, 4, 5, 6, 7, 8].map((ver) => delta(ver, 1, `a${ver}`));
  const journal = journalOf(limits, { ...full(1, ['u1', 'a1']), title: 'T' }, ...streamed, delta(9, 2, 'u2'));
  const snapshot = { ...full(9, ['u1', 'a8', 'u2']), title: 'T' };
  expect(journal.since('a', last)).toEqual({ rev: journal.rev('a'), snapshot });
});

it('gives no snapshot after a delta that did not fit', () => {
  // Index 5 lies beyond a list of one message, so the replayed list is empty.
  expect(journalOf({}, full(1, ['u1']), delta(2, 5, 'a')).since('a', 50)).toEqual(none);
});

it('drops the conversation that was recorded longest ago', () => {
  const journal = journalOf({ chats: 2 });
  // Recording 'a' again moves it behind 'b', so 'c' pushes out 'b'.
  for (const key of ['a', 'b', 'a', 'c']) journal.record(key, full(1, ['u']));
  expect([journal.size(), journal.rev('a'), journal.rev('b')]).toEqual([2, 2, 0]);
});
