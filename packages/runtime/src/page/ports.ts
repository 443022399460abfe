import { own } from '../codec/index.ts';

/** A port's `close` is not seen at its other end, so it says this first; that also keeps its place in the order. */
const CLOSING = own.portClosed;

/**
 * The page's ends of the ports that the main process sends with events. Each is a real port, whose twin is relayed.
 * `deliver` tells whether anybody listened; a port that nobody took is closed.
 */
export function relayPorts(
  send: (channel: string, ...args: unknown[]) => void,
  deliver: (channel: string, args: unknown[], ports: MessagePort[]) => boolean,
) {
  const twins = new Map<unknown, MessagePort>();

  function drop(id: unknown): void {
    twins.get(id)?.close();
    twins.delete(id);
  }

  function open(id: unknown, channel: string, args: unknown[]): void {
    const { port1: twin, port2: port } = new MessageChannel();
    twins.set(id, twin);
    twin.onmessage = ({ data }) => {
      if (data !== CLOSING) return send(own.portMessage, id, data);
      drop(id);
      send(own.portClosed, id);
    };
    const close = port.close.bind(port);
    port.close = () => {
      port.postMessage(CLOSING);
      close();
    };
    if (!deliver(channel, args, [port])) port.close();
  }

  return {
    /** False for an event that is not about a port. */
    hear(channel: string, [id, first, second]: unknown[]): boolean {
      if (channel === own.portOpened) open(id, first as string, second as unknown[]);
      else if (channel === own.portMessage) twins.get(id)?.postMessage(first);
      else if (channel === own.portClosed) drop(id);
      else return false;
      return true;
    },

    closeAll(): void {
      for (const id of twins.keys()) drop(id);
    },
  };
}
