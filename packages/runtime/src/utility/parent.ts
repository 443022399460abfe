import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { frameReader, fromSocket, toFrames } from '../codec/index.ts';
import type { UtilityPort } from '../types.ts';
import { type FromUtility, sharePorts, type ToUtility } from './messages.ts';
import { createPort } from './port.ts';

/** The main process, as the utility sees it. */
export interface Parent {
  postMessage(message: unknown): void;
  /** `port` comes with a message that somebody sent to be joined to this process. */
  hear(listener: (message: unknown, port?: UtilityPort) => void): void;
  /** The main process has ended, however that happened. Nothing else ends this one. */
  gone: Promise<void>;
}

/** A page that takes nothing of what it is sent is given up at so many bytes; it asks for another port once it is back. */
const MOST_WAITING = 64 * 2 ** 20;

/** Null in a process that `startUtility` has not started. */
export function connectParent(): Parent | null {
  if (!process.send) return null;
  const gone = Promise.withResolvers<void>();
  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: 2 ** 32 - 1,
    skipUTF8Validation: true,
    perMessageDeflate: false,
  });
  let listener: (message: unknown, port?: UtilityPort) => void = () => {};
  const send = (message: FromUtility) => {
    if (process.connected) process.send?.(message, undefined, {}, () => {});
  };
  const ports = sharePorts(send, (message, port) => listener(message, port));

  process.on('message', (message: ToUtility, socket?: Socket) => {
    if (message[0] === 'message') listener(message[1]);
    else if (message[0] !== 'socket') ports.hear(message);
    else if (socket) {
      socket.on('error', () => socket.destroy());
      const [, note, { head, ...request }] = message;
      const { buffer, byteOffset, byteLength } = head;
      sockets.handleUpgrade(request as IncomingMessage, socket, Buffer.from(buffer, byteOffset, byteLength), (page) =>
        listener(note, portOf(page)),
      );
    }
  });
  process.on('disconnect', () => {
    ports.closeAll();
    gone.resolve();
  });
  // Closing the terminal is the main process's business.
  for (const signal of ['SIGINT', 'SIGHUP'] as const) process.on(signal, () => {});
  process.stderr.on('error', () => {});

  return {
    postMessage: (message) => send(['message', message]),
    hear(next) {
      listener = next;
    },
    gone: gone.promise,
  };
}

function portOf(page: WebSocket): UtilityPort {
  const { port, receive, closed } = createPort({
    send(message) {
      for (const frame of toFrames([message])) page.send(frame);
      if (page.bufferedAmount > MOST_WAITING) page.terminate();
    },
    close: () => page.close(),
  });
  const read = frameReader((message) => receive((message as [unknown])[0]));
  page.on('message', (data: Buffer, binary) => {
    try {
      read(fromSocket(data, binary));
    } catch (error) {
      // One page's fault must not end what this process does for the others.
      console.error(error);
      page.terminate();
    }
  });
  page.on('error', () => page.terminate());
  page.on('close', closed);
  return port;
}
