import { type Frame, frameReader, own, toFrames } from '../codec/index.ts';
import type { Channel } from './channel.ts';

interface PortEnds {
  port: MessagePort;
  receive(message: unknown): void;
  /** The port has lost its other end. */
  closed(): void;
}

/**
 * A port of the page that is its own carrier: what comes is handed over as it is, since the browser's copy of a whole song
 * takes longer than reading it. That only holds for this object, so nobody may transfer it.
 */
function openPort(send: (message: unknown) => void, close: () => void): PortEnds {
  const { port1: twin, port2: port } = new MessageChannel();
  let early: unknown[] | undefined = [];
  let isOpen = true;
  const tell = (data: unknown) => isOpen && port.dispatchEvent(new MessageEvent('message', { data }));
  // The browser delivers this one as soon as somebody listens.
  const begin = (event: Event) => {
    event.stopImmediatePropagation();
    const waiting = early ?? [];
    early = undefined;
    for (const message of waiting) tell(message);
  };
  port.addEventListener('message', begin, { once: true });
  twin.postMessage(null);
  twin.addEventListener('close', () => {
    isOpen = false;
    close();
  });
  // Only a started port hears of the other's end.
  twin.start();
  const closeNow = port.close.bind(port);
  port.postMessage = (message: unknown) => void (isOpen && send(message));
  port.close = () => {
    isOpen = false;
    closeNow();
  };
  return {
    port,
    receive: (message) => (early ? early.push(message) : tell(message)),
    closed: () => twin.close(),
  };
}

/**
 * The page's ports to utility processes. Each has a socket of its own, which the main process only hands on, so that
 * nothing of what they say waits for it.
 */
export function joinUtilities(channel: Channel, address: string): void {
  const sockets = new Map<number, WebSocket>();
  channel.on(own.portEnded, (_, id: number) => sockets.get(id)?.close());
  channel.on(own.portOffered, (_, id: number, ticket: string, name: string, args: unknown[]) => {
    const socket = new WebSocket(`${address}?port=${ticket}`);
    sockets.set(id, socket);
    socket.binaryType = 'arraybuffer';
    let isClosed = false;
    /** What is to be sent as soon as the socket is open. */
    let held: Frame[] | undefined = [];
    const { port, receive, closed } = openPort(
      (message) => {
        const frames = toFrames([message]);
        if (held) held.push(...frames);
        else for (const frame of frames) socket.send(frame);
      },
      () => {
        isClosed = true;
        socket.close();
      },
    );
    const read = frameReader((message) => receive((message as [unknown])[0]));
    socket.onmessage = ({ data }) => read(typeof data === 'string' ? data : new Uint8Array(data));
    socket.onopen = () => {
      for (const frame of held ?? []) socket.send(frame);
      held = undefined;
    };
    socket.onclose = () => {
      sockets.delete(id);
      channel.send(own.portEnded, id, isClosed ? 'closed' : 'lost');
      closed();
    };
    if (!channel.deliver(name, args, [port])) port.close();
  });
}
