import type { AgentEvent } from '@lumivane/core/channels';
import type { AppWindow } from '@lumivane/runtime';
import { expect, it, vi } from 'vitest';
import { beginTurn, forgetHeard, noteHeard, refuseKnown } from './turn.ts';

const windows: AppWindow[] = [];
vi.mock(import('@lumivane/runtime'), async (original) => ({ ...(await original()), allWindows: () => windows }));

it('tells a reloaded page the answer so far, and what became of each form', () => {
  const send = vi.fn();
  const turn = beginTurn('chat', { isDestroyed: () => false, send } as unknown as AppWindow);
  const form = (event: object) => turn.emit(event as AgentEvent);
  turn.emit({ type: 'delta', text: 'I need ' });
  form({ type: 'ask_user', id: 'a', questions: [] });
  form({ type: 'ask_done', id: 'a', state: 'answered' });
  form({ type: 'ask_user', id: 'b', questions: [] });
  send.mockClear();
  turn.repeatAnswer();
  expect(send.mock.calls.map(([, , event]) => [event.type, event.text ?? event.id])).toEqual([
    ['answer_so_far', 'I need '],
    ['ask_user', 'a'],
    ['ask_done', 'a'],
    ['ask_user', 'b'],
  ]);
  turn.finish();
});

it('knows a message that comes again, but none whose turn never began', () => {
  noteHeard('chat', 'a');
  noteHeard('chat', 'b');
  forgetHeard('chat', 'b');
  expect(() => refuseKnown('chat', 'a')).toThrow(expect.objectContaining({ code: 'known' }));
  for (const id of ['b', undefined]) refuseKnown('chat', id);
  refuseKnown('other', 'a');
});

it('goes on in one other window when its own is closed, and in all phones when there is none', () => {
  const open = (role: string) => {
    const window = { role, isOpen: true, isDestroyed: () => !window.isOpen, send: vi.fn() };
    windows.push(window as unknown as AppWindow);
    return window;
  };
  const all = [...['library', 'library', 'library'].map(open), ...['phone', 'phone'].map(open)];
  const turn = beginTurn('closing', all[0] as unknown as AppWindow);
  const heard = () => {
    turn.emit({ type: 'delta', text: 'x' });
    return all.map(({ send }) => send.mock.calls.splice(0).length);
  };
  expect(heard()).toEqual([1, 0, 0, 0, 0]);
  all[0]!.isOpen = false;
  expect(heard()).toEqual([0, 1, 0, 0, 0]);
  all[1]!.isOpen = false;
  all[2]!.isOpen = false;
  expect(heard()).toEqual([0, 0, 0, 1, 1]);
  turn.finish();
});
