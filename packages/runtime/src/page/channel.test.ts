import { expect, it, vi } from 'vitest';
import { openChannel, type Wire } from './channel.ts';

it('gives up what was asked over a broken connection and goes on over the next', async () => {
  vi.useFakeTimers();
  const wires: { sent: unknown[]; tell(type: string, event?: unknown): void }[] = [];
  const channel = openChannel(() => {
    const listeners = new Map<string, (event: never) => void>();
    const sent: unknown[] = [];
    wires.push({ sent, tell: (type, event) => listeners.get(type)?.(event as never) });
    return {
      send: (frame) => sent.push(frame),
      addEventListener: (type: string, listener: (event: never) => void) => void listeners.set(type, listener),
    } satisfies Wire;
  });
  const early = channel.invoke('early');
  wires[0]!.tell('open');
  wires[0]!.tell('message', { data: '["done",1,"x"]' });
  expect(await early).toBe('x');

  const lost = channel.invoke('lost');
  wires[0]!.tell('close');
  await expect(lost).rejects.toThrow('connection broke');
  channel.invoke('later').catch(() => {});
  vi.advanceTimersByTime(200);
  wires[1]!.tell('open');
  expect([wires[0]!.sent, wires[1]!.sent]).toEqual([
    ['["call",1,"early",[]]', '["call",2,"lost",[]]'],
    ['["call",3,"later",[]]'],
  ]);
  vi.useRealTimers();
});
