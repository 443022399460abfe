import type { AgentEvent } from '@lumivane/core/channels';
import type { AppWindow } from '@lumivane/runtime';
import { expect, it, vi } from 'vitest';
import { answersOf, beginTurn, forgetHeard, isHeard, noteHeard, noteWithdrawn, refuseKnown } from './turn.ts';

it('tells a page that takes a turn over all that was answered, and has it put down before it ends', async () => {
  const page = () => {
    const state = { gone: false };
    const send = vi.fn();
    const window = { id: 1, isDestroyed: () => state.gone, send, on: () => () => {} } as unknown as AppWindow;
    const heard = () => send.mock.calls.map(([, , event]) => event as AgentEvent);
    return { state, window, heard };
  };
  const [first, second] = [page(), page()];
  const turn = beginTurn('chat', first.window, { cp: 'q1', text: 'Why?' });
  turn.emit({ type: 'delta', text: 'I need ' });
  for (const event of [
    { type: 'ask_user', questions: [] },
    { type: 'ask_done', state: 'answered' },
  ])
    turn.emit({ ...event, id: 'a' } as unknown as AgentEvent);
  expect(turn.takeOver(second.window)).toBe(false);

  first.state.gone = true;
  turn.expect({ id: 'q2', text: 'And now?' });
  turn.emit({ type: 'injected', id: 'q2' });
  turn.emit({ type: 'perm', perm: 'auto' });
  turn.emit({ type: 'delta', text: 'This.' });
  expect(turn.takeOver(second.window)).toBe(true);
  const answers = (unfinished: boolean) => [
    expect.objectContaining({ text: 'Why?', cp: 'q1' }),
    expect.objectContaining({ text: 'I need ', asks: [expect.objectContaining({ id: 'a', status: 'answered' })] }),
    expect.objectContaining({ text: 'And now?', cp: 'q2' }),
    unfinished
      ? expect.objectContaining({ text: 'This.', unfinished })
      : expect.not.objectContaining({ unfinished: true }),
  ];
  expect(second.heard()).toMatchObject([{ type: 'so_far', messages: answers(true) }, { type: 'perm' }]);

  await turn.finish(async (take, stopped) => {
    expect([take(), stopped]).toEqual([answers(false), false]);
    expect(second.heard().at(-1)).not.toEqual({ type: 'done' });
  });
  expect([second.heard().at(-1), answersOf('chat')]).toEqual([{ type: 'done' }, undefined]);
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
