/*
 * Joins sockets of paired devices to one wire server, which is made with the first socket and
 * shared by later ones. Text messages go to the device's connection, answers and binary data go
 * back through the socket, and a regular ping finds lines that have died.
 */
import type { BotHost } from '@lumivane/ai/bots/host';
import { createWireServer, type WireServer } from '@lumivane/ai/bots/wire';
import { WS_BEAT_MS } from '@lumivane/core/bots';
import type { WebSocket } from 'ws';
import { devices } from '../../phone-control/index.ts';
import type { BotDevice } from '../../remote/index.ts';
import { frameFlow } from '../frame-flow.ts';
import { base64 } from './base64.ts';

let server: WireServer | undefined;

const clientOf = (device: string) => `remote:${device}`;

/** Serves the bots of this computer to a paired device until its connection ends. */
export function serveBotSocket(socket: WebSocket, { id, rv, perm }: BotDevice, host: BotHost): void {
  const log = (tag: string, ...values: unknown[]) => console.warn('[bot]', tag, ...values);
  // Only the first call's host is used; later calls reuse the server built with it.
  server ??= createWireServer({ host, devices, frameFlow, base64, log });
  const isOpen = () => socket.readyState === socket.OPEN;
  const connection = server.connect(
    {
      send: (text) => socket.send(text),
      sendBin: (bytes) => socket.send(bytes),
      buffered: () => socket.bufferedAmount,
      open: isOpen,
    },
    clientOf(id),
    { ...(rv && { key: rv }), perm },
  );
  let alive = true;
  socket.on('pong', () => {
    alive = true;
  });
  const beat = setInterval(() => {
    // No pong since the previous ping ends the socket one beat later, and its close handler then
    // stops the timer.
    if (!alive) {
      socket.terminate();
      return;
    }
    alive = false;
    socket.ping();
    connection.beat();
  }, WS_BEAT_MS);
  socket.on('message', (data, isBinary) => {
    if (!isBinary && isOpen()) connection.message(String(data));
  });
  socket.on('close', () => {
    clearInterval(beat);
    connection.closed();
  });
}

/**
 * Does nothing before a first socket has created the server.
 */
export const forgetBotDevice = (device: string): void => server?.forget(clientOf(device));
