/*
 * Gives different kinds of message ports one interface. `wrapPort` returns an object that already
 * fits, and otherwise adapts ports that take listeners through `on` or `addEventListener`. A close
 * event, a failed post and a local close all lead to `closed`, which runs the close listeners
 * once.
 */
import type { PortMessage } from './messages.ts';

/** One end of a line to the engine's host. */
export interface Port {
  post(message: PortMessage): void;
  onMessage(listener: (message: PortMessage) => void): void;
  /** Runs once, whoever closes. */
  onClose(listener: () => void): void;
  close(): void;
}

interface RawPort {
  postMessage(message: unknown): void;
  close(): void;
  start?(): void;
  on?(event: string, listener: (value: unknown) => void): void;
  addEventListener?(event: string, listener: (event: { data?: unknown }) => void): void;
}

const isPort = (port: object): port is Port =>
  'post' in port && typeof port.post === 'function' && 'onMessage' in port && typeof port.onMessage === 'function';

export function wrapPort(given: object): Port {
  if (isPort(given)) return given;
  const port = given as RawPort;
  const listeners: (() => void)[] = [];
  let isClosed = false;

  function closed(): void {
    if (isClosed) return;
    isClosed = true;
    for (const listener of listeners.splice(0)) listener();
  }
  const listen = (event: string, listener: (value: unknown) => void) => {
    if (port.on) port.on(event, listener);
    else port.addEventListener?.(event, ({ data }) => listener(data));
  };

  return {
    post(message) {
      if (isClosed) return;
      try {
        port.postMessage(message);
      } catch {
        // A message that can't be posted counts as the end of the line.
        closed();
      }
    },
    onMessage(listener) {
      listen('message', (value) => {
        // Some ports with `on` deliver an event holding `data` and `ports`, others the bare
        // message.
        const isEnvelope = port.on && typeof value === 'object' && value && 'data' in value && 'ports' in value;
        listener((isEnvelope ? value.data : value) as PortMessage);
      });
      // With `addEventListener`, a MessagePort holds its messages back until it is started.
      port.start?.();
    },
    onClose(listener) {
      // A listener that comes after closing is dropped, not called.
      if (isClosed) return;
      if (listeners.length === 0) listen('close', closed);
      listeners.push(listener);
    },
    close() {
      try {
        port.close();
      } catch {}
      closed();
    },
  };
}
