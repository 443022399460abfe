import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { type Frame, type FromPage, frameReader, own, type ToPage, toFrames } from '../codec/index.ts';
import type { AppWindow } from '../types.ts';
import { answer, hear } from './handlers.ts';
import { createPorts } from './ports.ts';

/** The connection between one page and the main process; it outlives the page's reloads. */
export interface Line {
  /** Known only to the page's main frame, which proves itself with it. */
  readonly token: string;
  send(channel: string, ...args: unknown[]): void;
  sendWithPort: AppWindow['sendWithPort'];
  /** Lets the page send its last messages and waits for their answers, three seconds at most. */
  leave(): Promise<void>;
  close(): void;
}

interface OpenLine extends Line {
  /** `again` when the page is still the same and only its connection broke. */
  accept(socket: WebSocket, again: boolean): void;
}

const lines = new Map<string, OpenLine>();
const sockets = new WebSocketServer({
  noServer: true,
  maxPayload: 2 ** 32 - 1,
  skipUTF8Validation: true,
  perMessageDeflate: false,
});
const patience = 3000;

export function openLine(window: AppWindow): Line {
  const token = randomBytes(24).toString('base64url');
  let current: WebSocket | undefined;
  let load = 0;
  /** Messages for a page that has no connection yet, or has just lost it. */
  let held: ToPage[] | undefined = [];
  let gone = () => {};
  const ports = createPorts((channel, ...args) => line.send(channel, ...args));

  const write = (socket: WebSocket | undefined, message: ToPage) => {
    if (socket?.readyState !== socket?.OPEN) return;
    for (const frame of toFrames(message)) socket?.send(frame);
  };

  const receive = async (socket: WebSocket, number: number, message: FromPage) => {
    const sender = { page: window.id, load: number, window };
    if (message[0] === 'tell') {
      const [, channel, args] = message;
      if (channel === own.left) gone();
      else if (!ports.hear(channel, args)) hear(sender, channel, args);
      return;
    }
    const [, id, channel, args] = message;
    try {
      write(socket, ['done', id, await answer(sender, channel, args)]);
    } catch (error) {
      write(socket, ['failed', id, `Error invoking remote method '${channel}': ${error}`]);
    }
  };

  const line: OpenLine = {
    token,
    accept(socket, again) {
      const number = again ? load : ++load;
      current = socket;
      const read = frameReader((message) => receive(socket, number, message as FromPage));
      socket.on('message', (data: Buffer, binary) => read(fromSocket(data, binary)));
      socket.on('error', (error) => console.error('The connection to a page broke:', error.message));
      socket.on('close', () => {
        if (current !== socket) return;
        current = undefined;
        const missed: ToPage[] = [];
        held = missed;
        ports.closeAll();
        setTimeout(() => {
          if (held !== missed) return;
          held = undefined;
          ports.closeAll();
        }, patience).unref();
        gone();
      });
      if (again || number === 1) for (const message of held ?? []) write(socket, message);
      else ports.closeAll();
      held = undefined;
    },
    send(channel, ...args) {
      const message: ToPage = ['event', channel, args];
      if (held) held.push(message);
      else write(current, message);
    },
    sendWithPort(channel, args, onMessage) {
      const port = ports.send(channel, args, onMessage);
      if (!lines.has(token) || !(held || current)) port.close();
      return port;
    },
    leave() {
      if (!current) return Promise.resolve();
      return new Promise((resolve) => {
        const timer = setTimeout(resolve, patience);
        gone = () => {
          clearTimeout(timer);
          resolve();
        };
        write(current, ['event', own.leave, []]);
      });
    },
    close() {
      lines.delete(token);
      ports.closeAll();
      held = undefined;
      // Last words may still be on their way; the page's end closes the socket.
      setTimeout(() => current?.terminate(), patience).unref();
    },
  };
  lines.set(token, line);
  return line;
}

/** Completes a socket request whose sender has been checked; false when no page has the token in its address. */
export function acceptSocket(address: string, request: IncomingMessage, stream: Duplex, head: Buffer): boolean {
  const [token = '', again] = address.split('?');
  const line = lines.get(token);
  if (!line) return false;
  sockets.handleUpgrade(request, stream, head, (socket) => line.accept(socket, again !== undefined));
  return true;
}

const fromSocket = (data: Buffer, binary: boolean): Frame =>
  binary ? new Uint8Array(data.buffer as ArrayBuffer, data.byteOffset, data.byteLength) : data.toString();
