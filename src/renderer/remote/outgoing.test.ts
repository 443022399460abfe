/*
 * Plays the receiving end of a line that dies after three frames, and attaches a new one until
 * each call has arrived. Confirmed lengths outlive a line, so the long text resumes where it
 * stopped.
 */
import type { PartFrame } from '@lumivane/core/remote';
import { expect, it } from 'vitest';
import { createOutgoing } from './outgoing.ts';

it('carries long calls over lines that break after a few pieces, in their order and once', () => {
  const calls = [
    { id: 1, text: 'small' },
    { id: 2, text: '😀x'.repeat(300_000) },
    { id: 3, text: 'last' },
  ];
  const outgoing = createOutgoing();
  const arrived: string[] = [];
  let held = '';
  let lines = 0;
  while (!arrived.includes('last')) {
    const frames: string[] = [];
    const line = { readyState: WebSocket.OPEN, send: (text: string) => void frames.push(text) };
    const unanswered = calls.filter(({ text }) => !arrived.includes(text));
    outgoing.attach(line as unknown as WebSocket, unanswered, lines > 0);
    for (let count = 0; count < 3 && frames.length > 0; count++) {
      const frame = frames.shift()!;
      if (!frame.startsWith('{')) {
        arrived.push(frame);
        continue;
      }
      const { part, at, of, text } = JSON.parse(frame) as PartFrame;
      // A gap or a repeated piece after a break would show here.
      expect(at).toBe(held.length);
      held += text;
      if (held.length === of) arrived.push(held);
      outgoing.confirm(part, held.length);
    }
    expect(++lines).toBeLessThan(10);
  }
  expect(arrived).toEqual(calls.map(({ text }) => text));
});
