import type { ChatMessage } from '@lumivane/ai/chat';
import type { AppWindow } from '@lumivane/runtime';
import { expect, it, vi } from 'vitest';
import { beginTurn, forgetHeard, isHeard, noteHeard, noteWithdrawn, refuseKnown, turnOf } from './turn.ts';

const { answers, left } = vi.hoisted(() => ({ answers: [] as string[], left: [] as string[] }));
vi.mock('../../open-chats/index.ts', () => ({
  openAnswer: () => ({ stop: () => answers.push('stop'), settle: async () => answers.push('settled') }),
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
  await Promise.all([finished, turn.finish()]);
  expect([turnOf('chat'), answers, left]).toEqual([undefined, ['delta', 'stop', 'done', 'settled'], []]);
});

it('knows a message that comes again or was withdrawn, but none whose turn never began', () => {
  noteHeard('chat', 'a');
  noteHeard('chat', 'b');
  forgetHeard('chat', 'b');
  noteWithdrawn('chat', 'c');
  for (const id of ['a', 'c'])
    expect(() => refuseKnown('chat', id)).toThrow(expect.objectContaining({ code: 'known' }));
  expect(['a', 'b', 'c'].map((id) => isHeard('chat', id))).toEqual([true, false, false]);
  for (const id of ['b', undefined]) refuseKnown('chat', id);
  refuseKnown('other', 'a');
});
