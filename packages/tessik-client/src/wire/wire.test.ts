/*
 * Checks that the in-memory pair and wrapped system ports behave alike in order, copying, delivery
 * to a late listener and closing. Two fake ports then cover a failing post and the unpacking of
 * envelopes.
 */
import { expect, it, vi } from 'vitest';
import { createPortPair, type PortMessage, wrapPort } from './index.ts';

const cancel = (id: number): PortMessage => ({ t: 'cancel', id });
const settled = () => new Promise((resolve) => setTimeout(resolve, 10));

it.each([
  ['in memory', createPortPair],
  ['of the system', () => Object.values(pick(new MessageChannel())).map(wrapPort)],
])('carries copies both ways until one end closes: a pair %s', async (_, makePair) => {
  const [one, other] = makePair();
  // A view of the middle two bytes, so the copy must show just those and not the whole buffer.
  const bin = new Uint8Array([1, 2, 3, 4]).subarray(1, 3);
  const heard: PortMessage[] = [];
  const closed = vi.fn();
  for (const port of [one, other]) port.onClose(closed);
  one.post({ t: 'res', id: 1, ok: true, result: { a: [1] }, bin });
  one.post(cancel(2));
  // Must not show on the other side, since the message was copied when posted.
  bin[0] = 9;
  // Nobody listens yet, so the first two messages have to wait for `onMessage`.
  await settled();
  other.onMessage((message) => heard.push(message));
  one.post(cancel(3));
  one.close();
  one.close();
  for (const port of [one, other]) port.post(cancel(4));
  await settled();
  expect(heard).toEqual([
    { t: 'res', id: 1, ok: true, result: { a: [1] }, bin: new Uint8Array([2, 3]) },
    cancel(2),
    cancel(3),
  ]);
  // Once for each end, though `close` was called twice.
  expect(closed).toHaveBeenCalledTimes(2);
  one.onClose(closed);
  expect(closed).toHaveBeenCalledTimes(2);
});

const pick = ({ port1, port2 }: MessageChannel) => ({ port1, port2 });

it('takes a message that cannot be posted for the end of the line', () => {
  const closed = vi.fn();
  const port = wrapPort({
    postMessage: () => {
      throw new Error('Gone');
    },
    close() {},
  });
  port.onClose(closed);
  port.post(cancel(1));
  // Does nothing, because the failed post before it closed the port.
  port.post(cancel(2));
  expect(closed).toHaveBeenCalledOnce();
});

it('unpacks what a process receives in an envelope', () => {
  let receive = (_: unknown) => {};
  const heard: PortMessage[] = [];
  const on = (_event: string, listener: (value: unknown) => void) => {
    receive = listener;
  };
  wrapPort({ on, postMessage() {}, close() {} }).onMessage((message) => heard.push(message));
  receive({ data: cancel(1), ports: [] });
  receive(cancel(2));
  expect(heard).toEqual([cancel(1), cancel(2)]);
});
