import type { AgentEvent } from '@lumivane/core/channels';
import type { AppWindow } from '@lumivane/runtime';
import { expect, it, vi } from 'vitest';
import { beginTurn, forgetHeard, isHeard, noteHeard, noteWithdrawn, refuseKnown } from './turn.ts';

it('tells a reloaded page the answer so far, and what became of each form', () => {
  const send = vi.fn();
  const window = { isDestroyed: () => false, send } as unknown as AppWindow;
  const turn = beginTurn('chat', window);
  const form = (event: object) => turn.emit(event as AgentEvent);
  turn.emit({ type: 'delta', text: 'I need ' });
  form({ type: 'ask_user', id: 'a', questions: [] });
  form({ type: 'ask_done', id: 'a', state: 'answered' });
  form({ type: 'ask_user', id: 'b', questions: [] });
  send.mockClear();
  turn.takeOver(window);
  expect(send.mock.calls.map(([, , event]) => [event.type, event.text ?? event.id])).toEqual([
    ['answer_so_far', 'I need '],
    ['ask_user', 'a'],
    ['ask_done', 'a'],
    ['ask_user', 'b'],
  ]);
  turn.finish();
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
