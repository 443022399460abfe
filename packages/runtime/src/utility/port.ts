import type { UtilityPort } from '../types.ts';

/** The port, with the functions by which its carrier says what has happened at the other end. */
export interface PortEnd {
  port: UtilityPort;
  receive(message: unknown): void;
  closed(): void;
}

export function createPort(carrier: { send(message: unknown): void; close(): void }): PortEnd {
  const messageListeners: ((message: unknown) => void)[] = [];
  const closeListeners: (() => void)[] = [];
  let early: unknown[] = [];
  let isOpen = true;

  const closed = () => {
    if (!isOpen) return;
    isOpen = false;
    for (const listener of closeListeners) listener();
  };

  const on = (event: 'message' | 'close', listener: (message?: unknown) => void) => {
    if (event === 'close') {
      closeListeners.push(listener);
      return;
    }
    messageListeners.push(listener);
    const waiting = early;
    early = [];
    for (const message of waiting) listener(message);
  };

  return {
    port: {
      postMessage: (message) => void (isOpen && carrier.send(message)),
      on,
      close() {
        if (isOpen) carrier.close();
        closed();
      },
    },
    receive(message) {
      if (!isOpen) return;
      if (messageListeners.length === 0) early.push(message);
      for (const listener of messageListeners) listener(message);
    },
    closed,
  };
}
