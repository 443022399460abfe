/*
 * Checks with fake timers how frameFlow limits, replaces and gives up frames, noting each sent one
 * as bot and number, such as 'a1'.
 */
import type { BotFrame } from '@lumivane/core/bots';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { frameFlow } from './frame-flow.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function flow() {
  const sent: string[] = [];
  const { push, ...rest } = frameFlow(({ botId, n }) => void sent.push(`${botId}${n}`));
  const send = (botId: string, ...numbers: number[]) => {
    for (const n of numbers) push({ botId, n } as BotFrame);
  };
  return { sent, send, ...rest };
}

it('keeps two frames of a bot on their way, and sends the newest of those that wait', () => {
  const { sent, send, ack } = flow();
  send('a', 1, 2, 3, 4);
  send('b', 5);
  // Neither an invalid number nor an unknown bot may free a place. The later ack of 2 covers 1 as
  // well, and 4 has replaced 3 by then.
  ack('a', Number.NaN);
  ack('c', 9);
  expect(sent).toEqual(['a1', 'a2', 'b5']);
  ack('a', 2);
  expect(sent.at(-1)).toBe('a4');
});

it('goes on without a page that hangs, until the page is gone', () => {
  const { sent, send, dispose } = flow();
  send('a', 1, 2, 3);
  // Frame 3 waits 5000 + 20 ms, so 5019 is one too few.
  vi.advanceTimersByTime(5019);
  expect(sent).toHaveLength(2);
  vi.advanceTimersByTime(1);
  expect(sent.at(-1)).toBe('a3');
  send('a', 4, 5, 6);
  dispose();
  send('a', 7);
  expect(vi.getTimerCount()).toBe(0);
  expect(sent).not.toContain('a7');
});
