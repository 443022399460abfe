/*
 * Tests the counting of strangers' connections with fake timers and emitters in place of sockets:
 * the caps for each address, the limit on silence, and the places freed by a login.
 */
import { EventEmitter } from 'node:events';
import { afterEach, expect, it, vi } from 'vitest';
import { watchStrangers } from './strangers.ts';

afterEach(() => void vi.useRealTimers());

it('leaves room for phones while one address opens all it can, and lets nobody hold a line in silence', () => {
  vi.useFakeTimers();
  const strangers = watchStrangers();
  function connect(remoteAddress: string) {
    const connection = Object.assign(new EventEmitter(), {
      remoteAddress,
      isOpen: true,
      destroy() {
        connection.isOpen = false;
        // `meet` frees the place and the timer when it hears `close`, so the emitter has to report
        // it as a socket would.
        connection.emit('close');
        return connection as never;
      },
    });
    strangers.meet(connection as never);
    return connection;
  }
  const openOf = (all: { isOpen: boolean }[]) => all.filter(({ isOpen }) => isOpen).length;
  const crowd = Array.from({ length: 1000 }, () => connect('192.168.1.66'));
  const local = Array.from({ length: 1000 }, (_, at) => connect(`127.0.0.${(at % 200) + 1}`));
  expect(openOf(crowd) + openOf(local)).toBeLessThan(600);

  const phone = connect('192.168.1.7');
  strangers.heard(phone);
  vi.advanceTimersByTime(60_000);
  expect([openOf(crowd), openOf(local), phone.isOpen]).toEqual([0, 0, true]);

  const family = Array.from({ length: 200 }, () => {
    const one = connect('192.168.1.8');
    strangers.heard(one);
    // Each one gives up its place before the next connects; otherwise only 48 of the 200 would
    // stay open.
    strangers.know(one as never);
    return one;
  });
  expect(openOf(family)).toBe(200);
});
