import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { REFUSALS } from '@lumivane/core/music';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import { refusal } from '../engine/index.ts';

const HERE = '127.0.0.1';
/** A program that reads so slowly gets only every now and then a message. */
const MOST_WAITING = 256 * 1024;

export interface Connection {
  id: number;
  /** False after the program has said `{"type":"unsubscribe"}`, until it says `subscribe`. */
  subscribed: boolean;
  sent: number;
  dropped: number;
}

/** Over all connections, also those that have ended. */
interface Counters {
  connections: number;
  /** Without the token. */
  refused: number;
  sent: number;
  dropped: number;
}

/** What a program says of its wish to hear; undefined for anything else. */
function wishIn(data: RawData): boolean | undefined {
  try {
    const { type } = JSON.parse(String(data)) as { type?: unknown };
    return type === 'subscribe' ? true : type === 'unsubscribe' ? false : undefined;
  } catch {
    return undefined;
  }
}

/** Any web page may ask for any address, so nothing here may fail on one. */
function hasToken(address: string, token: string): boolean {
  const given = new URLSearchParams(address.slice(address.indexOf('?') + 1)).get('token') ?? '';
  const bytes = Buffer.from(given);
  const wanted = Buffer.from(token);
  return bytes.length === wanted.length && timingSafeEqual(bytes, wanted);
}

/** Tells other programs on this computer what it is given. Who doesn't know the token is turned away. */
export async function startServer(port: number, token: string, greet: () => object[]) {
  const connections = new Map<WebSocket, Connection>();
  const server = createServer((_, response) => response.writeHead(404).end());
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 1024 });
  const counters: Counters = { connections: 0, refused: 0, sent: 0, dropped: 0 };

  function send(socket: WebSocket, connection: Connection, message: string): void {
    const what = socket.bufferedAmount > MOST_WAITING ? 'dropped' : 'sent';
    if (what === 'sent') socket.send(message);
    connection[what]++;
    counters[what]++;
  }

  server.on('upgrade', (request, stream, head) => {
    stream.on('error', () => stream.destroy());
    if (!hasToken(request.url ?? '', token)) {
      counters.refused++;
      stream.end('HTTP/1.1 401 Unauthorized\r\nConnection: close\r\n\r\n');
      return;
    }
    sockets.handleUpgrade(request, stream, head, (socket) => {
      const connection = { id: ++counters.connections, subscribed: true, sent: 0, dropped: 0 };
      connections.set(socket, connection);
      const greeting = () => {
        for (const message of greet()) send(socket, connection, JSON.stringify(message));
      };
      socket.on('message', (data) => {
        const wish = wishIn(data);
        if (wish === undefined || wish === connection.subscribed) return;
        connection.subscribed = wish;
        if (wish) greeting();
      });
      socket.on('close', () => connections.delete(socket));
      socket.on('error', () => socket.terminate());
      greeting();
    });
  });
  server.listen(port, HERE);
  await once(server, 'listening').catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EADDRINUSE' && error.code !== 'EACCES') throw error;
    throw refusal(REFUSALS.portTaken, `端口 ${port} 用不了`, `Port ${port} can't be used`);
  });

  return {
    url: `ws://${HERE}:${(server.address() as AddressInfo).port}/?token=${token}`,
    connections: (): Connection[] => [...connections.values()].map((connection) => ({ ...connection })),
    counters: (): Counters => ({ ...counters }),
    tell(message: object): void {
      if (connections.size === 0) return;
      const text = JSON.stringify(message);
      for (const [socket, connection] of connections) if (connection.subscribed) send(socket, connection, text);
    },
    close(): void {
      for (const socket of connections.keys()) socket.terminate();
      server.close();
    },
  };
}

export const newToken = (): string => randomBytes(24).toString('base64url');

/** Sends datagrams to a port of this computer. One that nobody listens to is no error. */
export function startDatagrams(port: number) {
  const socket = createSocket('udp4');
  socket.on('error', () => {});
  socket.unref();
  return { send: (message: Buffer) => socket.send(message, port, HERE), close: () => void socket.close() };
}
