/*
 * Takes the hub through one phone's life on fake timers: offering, answering, timing out and
 * leaving. The steps build on each other, as sent collects the commands in order.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createDeviceHub } from './index.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('passes commands to the phones that offer themselves, and waits for none that is gone or silent', async () => {
  const hub = createDeviceHub();
  const sent: { id: string }[] = [];
  const offer = (id: string, kind = 'phone') =>
    hub.offer(id, 'device', { name: 'n'.repeat(90), kind }, (command) => void sent.push(command));
  // A kind other than phone is ignored, so the first listed device below is the phone.
  offer('tv', 'television');
  offer('one');
  const first = hub.call('one', 'look', { at: 1 });
  vi.setSystemTime(Date.now() + 50);
  const { since } = hub.list()[0]!;
  // Offering again during a call must keep both since and the waiting call, which the reply below
  // still resolves.
  offer('one');
  expect(hub.list()).toEqual([{ id: 'one', device: 'device', name: 'n'.repeat(80), kind: 'phone', since }]);
  hub.reply('one', { id: sent[0]!.id, ok: true, r: 'seen' });
  await expect(first).resolves.toBe('seen');

  const silent = expect(hub.call('one', 'look', {}, 100)).rejects.toThrow('device timeout');
  await vi.advanceTimersByTimeAsync(100);
  await silent;
  // Too late: the timeout has already removed this command, so nothing happens.
  hub.reply('one', { id: sent[1]!.id, ok: true });
  const left = expect(hub.call('one', 'look', {})).rejects.toThrow('device gone');
  hub.withdraw('one');
  await left;
  await expect(hub.call('one', 'look', {})).rejects.toThrow('device gone');
});
