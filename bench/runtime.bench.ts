/*
 * Compares a request through the runtime's channel with the same echo over a bare WebSocket, once
 * with a short word and once with 50 MB. Both echoes are answered by this process, and one script
 * in the page times them in turn, round by round, so that a slow moment of the machine touches
 * both. The medians of the bare socket serve as baseline.
 */
import { handle, openWindow } from '@lumivane/runtime';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import { inPage, loaded, startSmallApplication } from '../tests/harness/runtime.ts';
import { median } from './measuring.ts';

/** Timed together: a page's clock only knows tenths of a millisecond, and a small request takes about one. */
const TOGETHER = 20;

/** Runs in the page: the times of `count` rounds, once through the channel and once through a bare socket. */
const measurePage = (port: number, size: number, count: number, together = 1) => `(async () => {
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
      for (let call = 0; call < ${together}; call++) await rounds[way]();
      times[way].push((performance.now() - start) / ${together});
    }
  bare.close();
  return times;
})()`;

export default async function* measure() {
  // Port 0 lets the system choose a free one. The payload limit of 1 GiB leaves room for the 50 MB
  // message, and compression stays off so that only the transport is timed.
  const bare = new WebSocketServer({ port: 0, maxPayload: 2 ** 30, perMessageDeflate: false });
  bare.on('connection', (socket: WebSocket) =>
    socket.on('message', (data: RawData, binary: boolean) => socket.send(data, { binary })),
  );
  const { port } = bare.address() as { port: number };
  handle('echo', (_, value) => value);

  await startSmallApplication('<h1>Small</h1>');
  const window = openWindow({ address: '/index.html' });
  await loaded(window);
  // The result is dropped: this run only warms up both ways before the measured one.
  await inPage(window, measurePage(port, 0, 200));
  // 100 rounds of 20 calls: each number in the lists is the mean of 20 requests.
  const small = await inPage<Record<'channel' | 'bare', number[]>>(window, measurePage(port, 0, 100, TOGETHER));
  yield {
    name: 'request and answer',
    value: median(small.channel),
    baseline: median(small.bare),
    unit: 'ms',
    aim: 1.5,
  };
  // A size above 0 makes the script send bytes instead of the word. At this size a single call is
  // long enough to be timed alone.
  const large = await inPage<Record<'channel' | 'bare', number[]>>(window, measurePage(port, 50_000_000, 7));
  yield { name: '50 MB both ways', value: median(large.channel), baseline: median(large.bare), unit: 'ms', aim: 1.5 };
}
