import { frameReader, own, toFrames } from '../codec/index.ts';
import type { Channel } from './channel.ts';

/**
 * The page's ports to utility processes. Each has a socket of its own, which the main process only hands on, so that
 * nothing of what they say waits for it.
 */
export function joinUtilities(channel: Channel, address: string): void {
  const sockets = new Map<number, WebSocket>();
  channel.on(own.portEnded, (_, id: number) => sockets.get(id)?.close());
  channel.on(own.portOffered, (_, id: number, ticket: string, name: string, args: unknown[]) => {
    const { port1: twin, port2: port } = new MessageChannel();
    const socket = new WebSocket(`${address}?port=${ticket}`);
    sockets.set(id, socket);
    socket.binaryType = 'arraybuffer';
    let isClosed = false;
    const read = frameReader((message) => twin.postMessage((message as [unknown])[0]));
    socket.onmessage = ({ data }) => read(typeof data === 'string' ? data : new Uint8Array(data));
    socket.onopen = () => {
      twin.onmessage = ({ data }) => {
        for (const frame of toFrames([data])) socket.send(frame);
      };
    };
    twin.addEventListener('close', () => {
      isClosed = true;
      socket.close();
    });
    socket.onclose = () => {
      sockets.delete(id);
      channel.send(own.portEnded, id, isClosed ? 'closed' : 'lost');
      twin.close();
    };
    if (!channel.deliver(name, args, [port])) port.close();
  });
}
