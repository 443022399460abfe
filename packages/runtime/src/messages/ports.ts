import { own } from '../codec/index.ts';
import type { Port } from '../types.ts';

/** The main process's ends of the message ports of one page. */
export function createPorts(send: (channel: string, ...args: unknown[]) => void) {
  const open = new Map<number, { message(message: unknown): void; closed(): void }>();
  let count = 0;

  function end(id: number): boolean {
    const port = open.get(id);
    open.delete(id);
    port?.closed();
    return port !== undefined;
  }

  return {
    /** Sends an event together with the other end of a new port. */
    send(channel: string, args: unknown[], onMessage: (message: unknown) => void): Port {
      const id = ++count;
      const closed = Promise.withResolvers<void>();
      open.set(id, { message: onMessage, closed: closed.resolve });
      send(own.portOpened, id, channel, args);
      return {
        closed: closed.promise,
        postMessage: (message) => void (open.has(id) && send(own.portMessage, id, message)),
        close: () => void (end(id) && send(own.portClosed, id)),
      };
    },

    /** Takes what the page says on its ends; false for a message of any other channel. */
    hear(channel: string, [id, message]: unknown[]): boolean {
      if (channel === own.portMessage) open.get(id as number)?.message(message);
      else if (channel === own.portClosed) end(id as number);
      else return false;
      return true;
    },

    closeAll(): void {
      for (const id of open.keys()) end(id);
    },
  };
}
