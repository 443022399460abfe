import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WS_AUTH_TIMEOUT, WS_REVOKED } from '@lumivane/core/bots';
import type { DevicePerm } from '@lumivane/core/device-rights';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Device, Devices } from '../settings/index.ts';
import type { LoginDesk } from './login.ts';

const LARGEST_MESSAGE = 64 * 1024 * 1024;
const TRY_AGAIN_LATER = 1013;

// What strangers may cost.
const MOST_WAITING = 32;
const MOST_BYTES_BEFORE_LOGIN = 64 * 1024;
const LONGEST_LOGIN = 4096;
const LOGIN_MS = 10_000;

/** The device behind a connection to the bots. */
export interface BotDevice {
  id: string;
  name: string;
  /** Its pairing key. */
  rv?: string;
  /** What it may do at this moment; once it is removed, at most look. */
  perm(): DevicePerm;
}

export type BotSocketHandler = (socket: WebSocket, device: BotDevice) => void | Promise<void>;

export interface BotSocketPorts {
  devices: Devices;
  login: Pick<LoginDesk, 'loginOfBotSocket'>;
  /** Null while nobody takes the connections. */
  handler(): BotSocketHandler | null;
  /** A device came or left. */
  changed(): void;
}

/**
 * The connections of phones and other computers to this computer's bots. A device says who it is in its first message:
 * an address is no place for a login.
 */
export function createBotSockets({ devices, login, handler, changed }: BotSocketPorts) {
  const server = new WebSocketServer({ noServer: true, maxPayload: LARGEST_MESSAGE });
  const open = new Map<string, Set<() => void>>();
  let waiting = 0;

  function admit(socket: WebSocket, { id, name, rv }: Device, end: (code: number, reason: string) => void): void {
    const take = handler();
    if (!take) {
      end(TRY_AGAIN_LATER, 'bot host not ready');
      return;
    }
    const own = open.get(id) ?? new Set();
    open.set(id, own);
    const revoke = () => end(WS_REVOKED, 'revoked');
    own.add(revoke);
    socket.on('close', () => {
      own.delete(revoke);
      if (own.size === 0 && open.get(id) === own) open.delete(id);
      changed();
    });
    changed();
    Promise.try(take, socket, { id, name, ...(rv && { rv }), perm: () => devices.permOf(id) }).catch((error) => {
      console.error('[remote]', error);
      end(TRY_AGAIN_LATER, 'bot host not ready');
    });
  }

  function serve(socket: WebSocket, request: IncomingMessage, received: number): void {
    const stream = request.socket;
    // The peer's own goodbye is not waited for: until then it could go on sending.
    const end = (code: number, reason: string) => {
      socket.close(code, reason);
      stream.destroySoon();
    };
    let bytes = received;
    const count = (chunk: Buffer) => {
      bytes += chunk.length;
      if (bytes > MOST_BYTES_BEFORE_LOGIN) stream.destroy();
    };
    stream.prependListener('data', count);
    socket.on('error', () => socket.terminate());

    waiting++;
    let isWaiting = true;
    const arrived = () => {
      if (isWaiting) waiting--;
      isWaiting = false;
      clearTimeout(timer);
    };
    const timer = setTimeout(() => end(WS_AUTH_TIMEOUT, 'auth timeout'), LOGIN_MS);
    socket.on('close', arrived);
    socket.once('message', (data) => {
      arrived();
      if (socket.readyState !== socket.OPEN || stream.destroyed) return;
      const text = String(data);
      const said = text.length > LONGEST_LOGIN ? undefined : parseJson(text);
      const device = text.length > LONGEST_LOGIN ? null : login.loginOfBotSocket(request, isRecord(said) ? said : {});
      if (!device) return end(WS_REVOKED, 'unauthorized');
      stream.off('data', count);
      admit(socket, device, end);
    });
  }

  return {
    onUpgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void {
      if (waiting >= MOST_WAITING || head.length > MOST_BYTES_BEFORE_LOGIN) stream.destroy();
      else server.handleUpgrade(request, stream, head, (socket) => serve(socket, request, head.length));
    },
    isOnline: (device: string): boolean => open.has(device),
    /** Throws a device out that was removed. */
    revoke(device: string): void {
      for (const end of [...(open.get(device) ?? [])]) end();
      open.delete(device);
    },
    stop(): void {
      for (const socket of server.clients) socket.terminate();
    },
  };
}

export type BotSockets = ReturnType<typeof createBotSockets>;
