import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { handle, openWindow } from '@lumivane/runtime';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import { findBrowser } from '../packages/runtime/src/browser/find.ts';
import { inPage, loaded, startSmallApplication } from '../tests/runtime/application.ts';

const median = (values: number[]) => values.toSorted((one, other) => one - other)[values.length >> 1]!;

/** Runs in the page: the median time of `count` rounds, once through the channel and once through a bare socket. */
const measurePage = (port: number, size: number, count: number) => `(async () => {
  const bare = new WebSocket('ws://127.0.0.1:${port}');
  bare.binaryType = 'arraybuffer';
  await new Promise((resolve) => { bare.onopen = resolve; });
  const value = ${size > 0 ? `new Uint8Array(${size})` : '"hello"'};
  const echo = () => new Promise((resolve) => { bare.onmessage = resolve; bare.send(value); });
  const rounds = { channel: () => ipc.invoke('echo', value), bare: echo };
  const times = { channel: [], bare: [] };
  for (let round = 0; round < ${count}; round++)
    for (const way of ['channel', 'bare']) {
      const start = performance.now();
      await rounds[way]();
      times[way].push(performance.now() - start);
    }
  bare.close();
  return times;
})()`;

/** An empty browser window opened by hand, from the command to its first painted frame. */
async function emptyWindow(): Promise<number> {
  const profile = mkdtempSync(join(tmpdir(), 'plain-'));
  const body = '<h1>Small</h1><script>requestAnimationFrame(() => setTimeout(() => fetch("/painted")))</script>';
  const painted = Promise.withResolvers<number>();
  const server = createServer((request, response) => {
    if (request.url === '/painted') painted.resolve(performance.now());
    response.writeHead(200, { 'Content-Type': 'text/html' }).end(body);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const page = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const root = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const start = performance.now();
  const args = [
    '--headless=new',
    `--user-data-dir=${profile}`,
    '--no-first-run',
    '--remote-debugging-pipe',
    ...root,
    `--app=${page}`,
  ];
  const browser = spawn(findBrowser(), args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
  const time = (await painted.promise) - start;
  browser.on('exit', () => rmSync(profile, { recursive: true, force: true, maxRetries: 3 }));
  browser.kill();
  server.closeAllConnections();
  server.close();
  return time;
}

export default async function* measure() {
  const empty = median([await emptyWindow(), await emptyWindow(), await emptyWindow()]);

  const bare = new WebSocketServer({ port: 0, maxPayload: 2 ** 30, perMessageDeflate: false });
  bare.on('connection', (socket: WebSocket) =>
    socket.on('message', (data: RawData, binary: boolean) => socket.send(data, { binary })),
  );
  const { port } = bare.address() as { port: number };
  handle('echo', (_, value) => value);

  const painted = new Promise<number>((resolve) => handle('painted', () => resolve(performance.now())));
  const { start } = await startSmallApplication(
    '<h1>Small</h1><script>requestAnimationFrame(() => setTimeout(() => ipc.invoke("painted")))</script>',
  );
  const window = openWindow({ address: '/index.html' });
  const ready = loaded(window);
  const cold = (await painted) - start;
  yield { name: 'cold start to a painted window', value: cold, baseline: empty, unit: 'ms', aim: 1.5 };

  await ready;
  await inPage(window, measurePage(port, 0, 200));
  const small = await inPage<Record<'channel' | 'bare', number[]>>(window, measurePage(port, 0, 2000));
  yield {
    name: 'request and answer',
    value: median(small.channel),
    baseline: median(small.bare),
    unit: 'ms',
    aim: 1.5,
  };
  const large = await inPage<Record<'channel' | 'bare', number[]>>(window, measurePage(port, 50_000_000, 7));
  yield { name: '50 MB both ways', value: median(large.channel), baseline: median(large.bare), unit: 'ms', aim: 1.5 };
}
