/*
 * Starts `utility-program.ts` anew for each test and speaks with it by plain messages, by a port
 * opened here and by a port joined to a page. The program echoes what it hears, and what it tells
 * its parent gathers in `heard`. One window serves the whole file, so what its page collects must
 * be taken out before the next test counts on it.
 */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type AppWindow, openWindow, quit, startUtility, type Utility } from '@lumivane/runtime';
import type { OwnUtility } from '@lumivane/runtime/utility';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { toFrames } from '../../packages/runtime/src/codec/index.ts';
import { inPage, loaded, startSmallApplication } from '../harness/runtime.ts';

const entry = fileURLToPath(new URL('utility-program.ts', import.meta.url));
let window: AppWindow;
let folder: string;
let utility: Utility;
let heard: unknown[];

beforeAll(async () => {
  // The note goes into `said` when the port arrives, which is how a test learns that the page has
  // it. `waitFor` hands over whatever has been said, even more than `count`, and empties the list.
  ({ folder } = await startSmallApplication(`<script>
    const said = [];
    let port;
    ipc.on('port', ({ ports }, note) => {
      said.push(note);
      port = ports[0];
      port.onmessage = (event) => said.push(event.data);
      port.addEventListener('close', () => said.push('closed'));
    });
    const waitFor = async (count) => {
      while (said.length < count) await new Promise((resolve) => setTimeout(resolve, 5));
      return said.splice(0);
    };
  </script>`));
  window = openWindow({ address: '/index.html' });
  await loaded(window);
});

beforeEach(() => {
  heard = [];
  utility = startUtility(entry, {
    name: 'A helper',
    hear: (message) => heard.push(message),
  });
  // SIGKILL also ends a process that a test has left stopped.
  onTestFinished(() => utility.kill('SIGKILL'));
});

afterAll(async () => {
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  quit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0), 10_000);
});

it('speaks with a process of its own, and hears how it ended', async () => {
  // JSON would lose both the map and the typed array, so the comparison below also checks that
  // types survive.
  utility.postMessage(new Map([['a', new Float32Array([0.5])]]));
  const port = utility.openPort('mine');
  const said: unknown[] = [];
  // Sent without waiting for the process to be up, and it still has to arrive.
  port.postMessage(new Uint8Array([1, 2]));
  port.on('message', (message) => said.push(message));
  port.on('close', () => said.push('closed'));
  await vi.waitFor(() => expect(said).toEqual([{ said: new Uint8Array([1, 2]), pid: utility.pid }]), 5000);
  expect(heard).toEqual([
    { heard: new Map([['a', new Float32Array([0.5])]]), port: false },
    { heard: 'mine', port: true },
  ]);
  utility.postMessage('end');
  expect(await utility.ended).toEqual({ code: 7, signal: null });
  // Nobody closed this port: the end of the process did.
  expect(said.at(-1)).toBe('closed');
});

it('joins a page to it, past a busy main process', async () => {
  // Settles when page and process have parted, so it is kept here and awaited at the end. The
  // third argument reaches the page, the fourth is what the process hears along with its port.
  const ending = window.sendPortTo(utility, 'port', ['for you'], { client: 1 });
  expect(await inPage(window, 'waitFor(1)')).toEqual(['for you']);
  await inPage(window, 'port.postMessage(new Uint8Array([5, 6]))');
  const [{ said, pid }] = await inPage<[{ said: object; pid: number }]>(window, 'waitFor(1)');
  expect([Object.values(said), pid]).toEqual([[5, 6], utility.pid]);

  // The page measures by itself, and the answer waits until this process has time again.
  const measured = inPage<number>(
    window,
    `(async () => {
      await new Promise((resolve) => setTimeout(resolve, 200));
      const start = performance.now();
      for (let round = 0; round < 20; round++) {
        port.postMessage(round);
        await waitFor(1);
      }
      return performance.now() - start;
    })()`,
  );
  // The page starts to measure after 200 ms, while this process blocks itself from about 50 to
  // 1550 ms. If the rounds had to pass through here, the first alone would wait some 1350 ms, well
  // above the limit of 1000.
  await new Promise((resolve) => setTimeout(resolve, 50));
  const busyUntil = performance.now() + 1500;
  while (performance.now() < busyUntil);
  expect(await measured).toBeLessThan(1000);

  await inPage(window, 'port.postMessage("last"), port.close()');
  expect(await ending).toBe('closed');
  await vi.waitFor(() => expect(heard).toEqual([{ heard: { client: 1 }, port: true }, 'port closed']));
});

it('tells the page when the process hangs up or dies, and says so here', async () => {
  // The order matters: hanging up leaves the process alive for the second round, the kill does
  // not. Either way the page hears `closed` and this side gets `lost`, whereas a port that the
  // page closes itself gives `closed` here.
  for (const end of [() => inPage(window, 'port.postMessage("hang up")'), () => utility.kill('SIGKILL')]) {
    const ending = window.sendPortTo(utility, 'port', ['next'], 0);
    await inPage(window, 'waitFor(1)');
    await end();
    expect(await inPage(window, 'waitFor(1)')).toEqual(['closed']);
    expect(await ending).toBe('lost');
  }
  expect(await utility.ended).toEqual({ code: null, signal: 'SIGKILL' });
  // With the process already dead, the promise has to settle and not wait for an answer.
  expect(await window.sendPortTo(utility, 'port', ['late'], 0)).toBe('lost');
});

it('lets go of a socket that was on its way when the process died', async () => {
  utility.postMessage('hello');
  // One answer shows that the process is up before it is stopped.
  await vi.waitFor(() => expect(heard).toHaveLength(1), 20_000);
  // A stopped process takes nothing in, yet its connections stay open. The two ports sent next are
  // therefore still on their way when it is killed.
  utility.kill('SIGSTOP');
  const endings = [1, 2].map((id) => window.sendPortTo(utility, 'port', [id], 0));
  await inPage(window, 'waitFor(2)');
  await new Promise((resolve) => setTimeout(resolve, 300));
  utility.kill('SIGKILL');
  expect(await Promise.all(endings)).toEqual(['lost', 'lost']);
});

it('loses nothing that a page says while its socket is on the way', async () => {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  // A bare connection plays the page, which lets the test choose the moment of its first frame:
  // right after the handover, while the process may still be starting.
  const page = connect((server.address() as AddressInfo).port, '127.0.0.1');
  onTestFinished(() => void page.destroy());
  let answer = '';
  page.on('data', (data) => {
    answer += data;
  });
  const upgrade = ['Connection: Upgrade', 'Upgrade: websocket', 'Sec-WebSocket-Version: 13'];
  const key = `Sec-WebSocket-Key: ${Buffer.alloc(16).toString('base64')}`;
  // The two empty strings end the last header and add the blank line that closes the request.
  page.write(['GET / HTTP/1.1', 'Host: x', ...upgrade, key, '', ''].join('\r\n'));
  const [request, stream, head] = await once(server, 'upgrade');
  (utility as OwnUtility).handOver('page', request, stream, head);
  const [text] = toFrames(['early']) as [string];
  // A WebSocket frame made by hand: 0x81 is a complete text message, and 0x80 in the second byte
  // says that it is masked, as a client's frames must be. The other seven bits hold the length,
  // which has to stay below 126. The four mask bytes follow, then the text.
  page.write(Buffer.from([0x81, 0x80 | text.length, 0, 0, 0, 0, ...Buffer.from(text)]));
  await vi.waitFor(() => expect(answer).toContain('"early"'), 20_000);
});

it('leaves it time to save when the main process dies', async () => {
  const lastWords = join(folder, 'last-words');
  utility.postMessage({ start: entry, lastWords });
  // The helper has started a second process from the same entry and is its main process. `started`
  // means that the second one has answered, so it is up before the helper dies. It then waits 200
  // ms and writes the file.
  await vi.waitFor(() => expect(heard).toContain('started'), 20_000);
  utility.kill('SIGKILL');
  await vi.waitFor(() => expect(existsSync(lastWords)).toBe(true), 5000);
});
