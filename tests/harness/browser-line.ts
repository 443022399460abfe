import { once } from 'node:events';
import type { ConnectOverCDPTransport } from 'playwright-core';
import { WebSocket } from 'ws';

const MOST_BYTES = 256 * 2 ** 20;

/** The line to a browser's debugging port, or nothing while it isn't open. Playwright's own spends much time on packing. */
export async function openBrowserLine(port: number): Promise<ConnectOverCDPTransport | undefined> {
  const response = await fetch(`http://127.0.0.1:${port}/json/version`).catch(() => undefined);
  if (!response?.ok) return;
  const { webSocketDebuggerUrl } = (await response.json()) as { webSocketDebuggerUrl: string };
  const socket = new WebSocket(webSocketDebuggerUrl, { perMessageDeflate: false, maxPayload: MOST_BYTES });
  await once(socket, 'open');
  const line: ConnectOverCDPTransport = {
    send: (message) => socket.send(JSON.stringify(message)),
    close: () => socket.close(),
  };
  // Each in a task of its own, as Playwright expects them.
  socket.on('message', (text) => setImmediate(() => line.onmessage?.(JSON.parse(String(text)))));
  socket.on('close', () => line.onclose?.());
  socket.on('error', () => {});
  return line;
}
