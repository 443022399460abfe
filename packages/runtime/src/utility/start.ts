import { spawn } from 'node:child_process';
import type { IncomingMessage } from 'node:http';
import { getCompileCacheDir } from 'node:module';
import type { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import type { Utility, UtilityOptions } from '../types.ts';
import { type FromUtility, sharePorts, type ToUtility } from './messages.ts';

/** What the runtime's own parts need beyond what the application sees. */
export interface OwnUtility extends Utility {
  /** Gives it a connection whose sender has been checked; false when it has ended. */
  handOver(message: unknown, request: IncomingMessage, stream: Duplex, head: Buffer): boolean;
}

/** Node itself reads on until the other process has confirmed that it has the socket, and drops what comes. */
function stopReading(socket: Socket): void {
  const { _handle: handle } = socket as Socket & { _handle?: { readStop(): void } | null };
  handle?.readStop();
}

/**
 * Starts a program of ours in a process of its own. It is told when this process is gone, and ends by itself then: it may
 * have something to save.
 */
export function startUtility(entry: string, { name, env = process.env, hear, print }: UtilityOptions): Utility {
  const cache = getCompileCacheDir();
  const child = spawn(process.execPath, [`--title=${name}`, entry], {
    cwd: '/',
    env: { ...env, ...(cache && { NODE_COMPILE_CACHE: cache }) },
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', print ? 'pipe' : 'inherit', 'ipc'],
    windowsHide: true,
    // A terminal sends its signals to everything that was started from it.
    detached: process.platform !== 'win32',
  });
  const ended = Promise.withResolvers<{ code: number | null; signal: NodeJS.Signals | null }>();
  const send = (message: ToUtility, socket?: Socket) => {
    if (!child.connected) return;
    child.send(message, socket, {}, (error) => {
      if (error) socket?.destroy();
    });
  };
  const ports = sharePorts(send);

  child.on('message', (message: FromUtility) => {
    if (message[0] === 'message') hear(message[1]);
    else ports.hear(message);
  });
  const end = (code: number | null, signal: NodeJS.Signals | null = null) => {
    ports.closeAll();
    ended.resolve({ code, signal });
  };
  child.on('exit', end);
  child.on('error', (error) => {
    console.error(`${name}: ${error.message}`);
    if (child.pid === undefined) end(null);
  });
  if (print && child.stderr) {
    let line = '';
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      const lines = (line + text).split('\n');
      line = lines.pop() ?? '';
      lines.forEach(print);
    });
  }

  const utility: OwnUtility = {
    pid: child.pid,
    ended: ended.promise,
    postMessage: (message) => send(['message', message]),
    openPort: (message) => ports.open(message),
    kill: (signal) => void child.kill(signal),
    handOver(message, { method = 'GET', url = '/', headers }, stream, head) {
      if (!child.connected) return false;
      stopReading(stream as Socket);
      send(['socket', message, { method, url, headers, head }], stream as Socket);
      return true;
    },
  };
  return utility;
}
