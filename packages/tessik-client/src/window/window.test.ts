/*
 * Checks `connectWindow` against a fake page whose listeners sit in a set, by sending it good and
 * bad messages and counting the calls on a mocked client.
 */
import { expect, it, vi } from 'vitest';
import type { EngineClient } from '../client/index.ts';
import { connectWindow, type PortWindow } from './index.ts';

it('takes ports and failures from its own window only', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const attachPort = vi.fn(async (_port: object, _gen: number) => {});
  const markFailed = vi.fn();
  const listeners = new Set<(event: MessageEvent) => void>();
  const page: PortWindow = {
    addEventListener: (_, listener) => listeners.add(listener),
    removeEventListener: (_, listener) => listeners.delete(listener),
    postMessage: vi.fn(),
  };
  const stop = connectWindow({ attachPort, markFailed } as unknown as EngineClient, page);
  expect(page.postMessage).toHaveBeenCalledExactlyOnceWith({ type: 'tessik:request-port' }, '*');

  const port = { name: 'port' };
  const send = (data: unknown, ports: object[] = [], source: unknown = page) => {
    for (const listener of listeners) listener({ data, ports, source } as unknown as MessageEvent);
  };
  const offer = { type: 'tessik:port', gen: 3 };
  // The one accepted offer fails to attach, which must end in the error log and not in an
  // unhandled rejection.
  attachPort.mockRejectedValueOnce(new Error('No answer'));
  send(offer, [port]);
  // Ignored in turn: another source, an offer without a port, and data that isn't an object.
  send(offer, [port], {});
  send(offer);
  send('text', [port]);
  send({ type: 'tessik:state', status: { state: 'running' } });
  expect(attachPort).toHaveBeenCalledExactlyOnceWith(port, 3);
  expect(markFailed).not.toHaveBeenCalled();
  send({ type: 'tessik:state', status: { state: 'failed', lastExit: { message: 'Crashed' } } });
  expect(markFailed).toHaveBeenCalledExactlyOnceWith('Crashed');
  // The rejection is handled in a later microtask, so the log has to be waited for.
  await vi.waitFor(() => expect(error).toHaveBeenCalledOnce());
  stop();
  // With the listener removed, the count of attached ports stays at one.
  send(offer, [port]);
  expect(attachPort).toHaveBeenCalledOnce();
  error.mockRestore();
});
