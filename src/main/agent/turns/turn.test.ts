/*
 * Checks the life of a turn from beginTurn to its release, and the record of message ids that
 * tells a repeated message from a new one. The open-chats module is mocked to log what reaches an
 * answer, so order can be compared exactly.
 */
import type { ChatMessage } from '@lumivane/ai/chat';
import type { AppWindow } from '@lumivane/runtime';
import { expect, it, vi } from 'vitest';
import { beginTurn, forgetHeard, isHeard, noteHeard, noteWithdrawn, refuseKnown, turnOf } from './turn.ts';

const { answers, left } = vi.hoisted(() => ({ answers: [] as string[], left: [] as string[] }));
vi.mock('../../open-chats/index.ts', () => ({
  openAnswer: (_window: unknown, sid: string) => ({
    // Resolving to false is how an answer reports that its conversation is gone; begin() turns
    // that into the 'deleted' error.
    begin: async () => sid !== 'deleted',
    stop: () => answers.push('stop'),
    settle: async () => answers.push('settled'),
  }),
  hearAgent: (_window: unknown, _sid: string, { type }: { type: string }) => answers.push(type),
  leaveToPage: (_window: unknown, _sid: string, { type }: { type: string }) => left.push(type),
}));

const question: ChatMessage = { role: 'user', text: 'Why?', tools: [], cp: 'q1' };

it('frees a conversation only when that has all that was answered, and lets nothing through after it', async () => {
  const window = { isDestroyed: () => false } as AppWindow;
  const turn = beginTurn('chat', window, question);
  turn.emit({ type: 'delta', text: 'This.' });
  turn.stop();
  const finished = turn.finish();
  expect(turnOf('chat')).toBe(turn);
  turn.emit({ type: 'delta', text: 'late' });
  // Finishing twice still logs a single 'done', and the late delta is missing. The conversation
  // stays taken until 'settled', although finish() was called earlier.
  await Promise.all([finished, turn.finish()]);
  expect([turnOf('chat'), answers, left]).toEqual([undefined, ['delta', 'stop', 'done', 'settled'], []]);
});

it('begins no turn in a conversation that was deleted', async () => {
  const window = { isDestroyed: () => false } as AppWindow;
  await expect(beginTurn('deleted', window, question).begin()).rejects.toMatchObject({ code: 'deleted' });
  await beginTurn('other', window, question).begin();
});

it('knows a message that comes again or was withdrawn, but none whose turn never began', () => {
  noteHeard('chat', 'a');
  noteHeard('chat', 'b');
  forgetHeard('chat', 'b');
  noteWithdrawn('chat', 'c');
  for (const id of ['a', 'c'])
    expect(() => refuseKnown('chat', id)).toThrow(expect.objectContaining({ code: 'known' }));
  // 'c' is refused as known yet not heard, because it was withdrawn; 'b' was forgotten and may
  // come again.
  expect(['a', 'b', 'c'].map((id) => isHeard('chat', id))).toEqual([true, false, false]);
  for (const id of ['b', undefined]) refuseKnown('chat', id);
  refuseKnown('other', 'a');
});
