/*
 * Plays the main process for a channel by hand: fake wires record the frames sent, and their tell
 * function fires the listeners that the channel has put on them. The clock is faked, so the 100 ms
 * before a new wire and the 3000 ms before a loss is reported pass only when a test advances it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openChannel, type Wire } from './channel.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function connect() {
  const wires: { again: boolean; sent: unknown[]; tell(type: string, event?: unknown): void }[] = [];
  const channel = openChannel((again) => {
    const listeners = new Map<string, (event: never) => void>();
    const sent: unknown[] = [];
    wires.push({ again, sent, tell: (type, event) => listeners.get(type)?.(event as never) });
    return {
      send: (frame) => sent.push(frame),
      addEventListener: (type: string, listener: (event: never) => void) => void listeners.set(type, listener),
    } satisfies Wire;
  });
  return { channel, wires };
}

it('says again over the next connection what went with a broken one, and nothing else', async () => {
  const { channel, wires } = connect();
  const early = channel.invoke('early');
  wires[0]!.tell('open');
  wires[0]!.tell('message', { data: '["done",1,"x"]' });
  expect(await early).toBe('x');

  const long = channel.invoke('long');
  channel.send('lost');
  wires[0]!.tell('close');
  channel.invoke('later');
  vi.advanceTimersByTime(200);
  wires[1]!.tell('open');
  // Until it knows what has come, it says no more.
  const asked = '["tell","runtime:resumed",[[[2,"long"],[3,"later"]],1]]';
  expect(wires.map(({ sent }) => sent)).toEqual([
    ['["call",1,"early",[]]', '["call",2,"long",[]]', '["tell","lost",[]]'],
    [asked],
  ]);
  // Message 2 is the long call, so that is not repeated; 'lost' is 3 and the later call 4, and
  // both go out now.
  wires[1]!.tell('message', { data: '["event","runtime:arrived",[2]]' });
  expect(wires[1]!.sent).toEqual([asked, '["tell","lost",[]]', '["call",3,"later",[]]']);
  wires[1]!.tell('message', { data: '["done",2,"y"]' });
  expect(await long).toBe('y');
});

it('tells the page when the main process stays out of reach, and when it is back', () => {
  const { channel, wires } = connect();
  const heard: boolean[] = [];
  channel.on('runtime:connection', (_, isConnected) => heard.push(isConnected));
  wires[0]!.tell('open');
  wires[0]!.tell('close');
  vi.advanceTimersByTime(100);
  wires[1]!.tell('open');
  // Opening has cleared the timer, so even a long wait reports nothing.
  vi.advanceTimersByTime(60_000);
  expect(heard).toEqual([]);

  wires[1]!.tell('close');
  // These 48 rounds of 100 ms make 4800 ms. The timer starts at the first close and later closes
  // do not restart it, so it fires once, at 3000.
  for (let tries = 2; tries < 50; tries++) {
    vi.advanceTimersByTime(100);
    wires[tries]!.tell('close');
  }
  expect(heard).toEqual([false]);
  vi.advanceTimersByTime(100);
  wires[50]!.tell('open');
  expect(heard).toEqual([false, true]);
  expect(wires.map(({ again }) => again).indexOf(true)).toBe(1);
});
