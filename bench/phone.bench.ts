import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { bookWith } from '../tests/harness/book.ts';
import { closeAll } from '../tests/harness/index.ts';
import { phoneNetwork } from '../tests/harness/phone-network.ts';
import { pairedPhone, startForPhones } from '../tests/remote/steps.ts';
import { byTurns, median, middlePair, orSkip } from './measuring.ts';

const CALLS = 300;
/** Timed together: a page's clock only knows tenths of a millisecond, and a call takes a few of them. */
const TOGETHER = 10;
const LARGE = 50 * 2 ** 20;

/** The same work without the application: an echo, and a file as it is. */
async function startPlain(file: Uint8Array) {
  const server = createServer((request, response) => {
    response.writeHead(200, { 'content-type': request.url === '/file' ? 'application/pdf' : 'text/html' });
    response.end(request.url === '/file' ? file : '');
  }).listen(0, '0.0.0.0');
  await once(server, 'listening');
  new WebSocketServer({ server }).on('connection', (socket) => {
    socket.on('message', (data) => socket.send(String(data)));
  });
  return { port: (server.address() as AddressInfo).port, close: () => server.close().closeAllConnections() };
}

/** From the address to the composer, each time with nothing in the browser's memory but its login. */
async function timeStart(phone: Page): Promise<{ time: number; urls: string[] }> {
  const urls: string[] = [];
  const note = (request: { url(): string; method(): string }) => {
    if (request.method() === 'GET' && /^http.*\/(assets\/.*)?$/.test(request.url())) urls.push(request.url());
  };
  const session = await phone.context().newCDPSession(phone);
  const address = phone.url();
  // The way out of the last page is not part of it.
  await phone.goto('about:blank');
  await session.send('Network.clearBrowserCache');
  phone.on('request', note);
  await phone.goto(address, { waitUntil: 'commit' });
  const time = await phone.evaluate(async () => {
    // A page that another one covers draws once in a second.
    while (!document.querySelector('.composer')?.checkVisibility())
      await new Promise((resolve) => setTimeout(resolve, 2));
    return performance.now();
  });
  phone.off('request', note);
  return { time, urls };
}

/** All of these files at once, by a page that does nothing else. */
async function timeDownload(page: Page, urls: string[]): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('Network.clearBrowserCache');
  return page.evaluate(async (all) => {
    const start = performance.now();
    await Promise.all(all.map(async (url) => (await fetch(url, { cache: 'reload' })).arrayBuffer()));
    return performance.now() - start;
  }, urls);
}

export default async function* phoneBench() {
  const network = phoneNetwork(orSkip);
  const file = new Uint8Array(LARGE).map((_, at) => (at * 2_654_435_761) >>> 24);
  const plain = await startPlain(file);
  try {
    const files = bookWith({ 'sources/large.pdf': file, 'sources/small.txt': 'x'.repeat(1000) });
    const { app, port } = await startForPhones(files);
    const phone = await pairedPhone(app, port, 'operate', { network });

    const bare = await phone.context().newPage();
    await bare.goto(`http://${network.address}:${port}/nothing`);
    const starts: [number, number][] = [];
    for (let n = 0; n < 15; n++) {
      const { time, urls } = await timeStart(phone);
      starts.push([time, await timeDownload(bare, urls)]);
    }
    const unit = 'ms';
    yield { name: 'from the address to the composer', ...middlePair(starts), unit, aim: 2 };
    // Fewer files make the plain download faster too, and then the ratio says little.
    yield { name: 'the same in itself', value: median(starts.map(([time]) => time)), unit, aim: 250 };

    await bare.goto(`http://${network.address}:${plain.port}/`);
    const timesOf = [CALLS, TOGETHER] as const;
    const calls = await phone.evaluate(async ([count, together]) => {
      const times: number[] = [];
      for (let n = 0; n < count; n += together) {
        const start = performance.now();
        for (let call = 0; call < together; call++) await window.kq.fs.readText('Book/sources/small.txt');
        times.push((performance.now() - start) / together);
      }
      return times;
    }, timesOf);
    const echoes = await bare.evaluate(async ([count, together]) => {
      const socket = new WebSocket(`ws://${location.host}`);
      await new Promise((resolve) => socket.addEventListener('open', resolve));
      const times: number[] = [];
      for (let n = 0; n < count; n += together) {
        const start = performance.now();
        for (let call = 0; call < together; call++) {
          const answer = new Promise((resolve) => socket.addEventListener('message', resolve, { once: true }));
          socket.send('x'.repeat(1000));
          await answer;
        }
        times.push((performance.now() - start) / together);
      }
      return times;
    }, timesOf);
    // Each call costs the computer 0.4 ms of work, whatever the file: against an echo that is much, and nobody notices it.
    yield { name: 'a small file', value: median(calls), unit, aim: 3 };
    yield { name: 'a bare echo', value: median(echoes), unit };

    const reads: number[] = [];
    const fetches: number[] = [];
    let longest = 0;
    for (let n = 0; n < 3; n++) {
      // What the computer's own window waits for meanwhile.
      const waits = app.page.evaluate(async () => {
        let worst = 0;
        for (const end = performance.now() + 1500; performance.now() < end; ) {
          const start = performance.now();
          await window.kq.fs.readText('Book/sources/small.txt');
          worst = Math.max(worst, performance.now() - start);
        }
        return worst;
      });
      reads.push(
        await phone.evaluate(async (size) => {
          const start = performance.now();
          const bytes = await window.kq.fs.readBinary('Book/sources/large.pdf');
          if (bytes?.length !== size) throw new Error('The file did not arrive.');
          return performance.now() - start;
        }, LARGE),
      );
      longest = Math.max(longest, await waits);
      fetches.push(
        await bare.evaluate(async () => {
          const start = performance.now();
          await (await fetch('/file', { cache: 'no-store' })).arrayBuffer();
          return performance.now() - start;
        }),
      );
    }
    yield { name: 'a PDF of 50 MB', ...byTurns(reads, fetches), unit, aim: 1.6 };
    yield { name: 'longest wait of the computer’s window meanwhile', value: longest, unit, aim: 50 };
  } finally {
    plain.close();
    await closeAll();
  }
}
