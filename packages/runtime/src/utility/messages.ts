import { type Packed, pack, unpack } from '../codec/index.ts';
import type { UtilityPort } from '../types.ts';
import { createPort, type PortEnd } from './port.ts';

/**
 * What is said of ports that share the channel between the main process and a utility. The channel takes twice as long for
 * the many small records of a conversation or a song as for their text.
 */
export type PortMessage =
  ['port', id: number, message: unknown] | ['on-port', id: number, message: Packed] | ['port-closed', id: number];

/** The head of a request for a socket, which travels with the connection itself. */
export interface SocketRequest {
  method: string;
  url: string;
  headers: Record<string, string | string[] | undefined>;
  head: Uint8Array;
}

export type ToUtility =
  PortMessage | ['message', message: unknown] | ['socket', message: unknown, request: SocketRequest];

export type FromUtility = PortMessage | ['message', message: unknown];

/** One process's ends of the ports on the channel. `opened` gets those that the other process has opened. */
export function sharePorts(
  send: (message: PortMessage) => void,
  opened: (message: unknown, port: UtilityPort) => void = () => {},
) {
  const ends = new Map<number, PortEnd>();
  let count = 0;

  function add(id: number): UtilityPort {
    const end = createPort({
      send: (message) => send(['on-port', id, pack(message)]),
      close: () => send(['port-closed', id]),
    });
    ends.set(id, end);
    end.port.on('close', () => ends.delete(id));
    return end.port;
  }

  return {
    open(message: unknown): UtilityPort {
      const id = ++count;
      send(['port', id, message]);
      return add(id);
    },
    hear(said: PortMessage): void {
      const [kind, id, message] = said;
      if (kind === 'port') opened(message, add(id));
      else if (kind === 'on-port') ends.get(id)?.receive(unpack(message.text, message.bytes));
      else ends.get(id)?.closed();
    },
    closeAll(): void {
      for (const end of [...ends.values()]) end.closed();
    },
  };
}
