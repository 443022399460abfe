/*
 * Drives lines over a real HTTP server and WebSocket clients that write the JSON messages by hand,
 * playing the page's part. Each test takes its own server and line from the shared helper, breaks
 * or renews the connection, and compares what arrived. Handlers go into one map for the whole
 * module, which refuses a second one for a channel, so tests here need channel names of their own.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { expect, it, onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { AppWindow } from '../types.ts';
import { acceptSocket, handle, openLine } from './index.ts';

/** A page's line, with a way to connect to it as a page would; `heard` are the messages that arrive there. */
async function startLine() {
  const server = createServer().listen(0, '127.0.0.1');
  server.on('upgrade', (request, stream, head) => {
    if (!acceptSocket(request.url!.slice(1), request, stream, head)) stream.end('HTTP/1.1 403 Forbidden\r\n\r\n');
  });
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const line = openLine({ id: 1 } as AppWindow);
  onTestFinished(line.close);
  const heard: unknown[][] = [];
  /** How many of the page's messages the line says it has. */
  const arrived: unknown[] = [];
  /** With the number of messages that the page has had, the connection continues an earlier one. */
  const connect = async (again = '', had?: number, asked: unknown[] = []) => {
    const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}/${line.token}${again}`);
    socket.on('message', (data) => {
      const message = JSON.parse(String(data));
      if (message[1] === 'runtime:arrived') arrived.push(...message[2]);
      else heard.push(message);
    });
    await once(socket, 'open');
    // On a continued connection only this message sets off the replay and frees what was held;
    // opening alone does not.
    if (had !== undefined) socket.send(JSON.stringify(['tell', 'runtime:resumed', [asked, had]]));
    return socket;
  };
  const drop = async (socket: WebSocket) => {
    // The socket is cut without a closing handshake; the pause lets the line notice, so that it
    // holds what is sent next.
    socket.terminate();
    await new Promise((resolve) => setTimeout(resolve, 50));
  };
  return { line, heard, arrived, connect, drop };
}

it('keeps messages for a page whose connection broke, but not for its next load', async () => {
  const { line, heard, connect, drop } = await startLine();
  const events = () => heard.map(([, name]) => name);
  line.send('before');
  const first = await connect();
  await expect.poll(events).toEqual(['before']);
  await drop(first);
  line.send('meanwhile');
  const second = await connect('?again', 1);
  await expect.poll(events).toEqual(['before', 'meanwhile']);
  await drop(second);
  line.send('to nobody');
  // Without the query this counts as a new load, which discards the held message and starts an
  // empty replay.
  await connect();
  line.send('after');
  await expect.poll(events).toEqual(['before', 'meanwhile', 'after']);
});

it('sends again in their order the events that were on their way when the connection broke', async () => {
  const { line, heard, connect, drop } = await startLine();
  const first = await connect();
  for (const name of ['a', 'b', 'c']) line.send(name);
  await expect.poll(() => heard.length).toBe(3);
  await drop(first);
  line.send('d');
  heard.length = 0;
  // Of these it had only the first.
  await connect('?again', 1);
  // The replay after 1 gives messages 2 and 3; 'd' was held meanwhile and is released behind them.
  await expect.poll(() => heard.map(([, name]) => name)).toEqual(['b', 'c', 'd']);
});

it('answers over the next connection what was asked over a broken one, and says how much it has heard', async () => {
  const { line, heard, arrived, connect, drop } = await startLine();
  const works = [Promise.withResolvers<string>(), Promise.withResolvers<string>()];
  handle('work', (_, at: number) => works[at]!.promise);
  const first = await connect();
  for (const at of [0, 1]) first.send(JSON.stringify(['call', at, 'work', [at]]));
  // Both calls must arrive before the break, so that the line has counted two messages and knows 1
  // as the latest call.
  await new Promise((resolve) => setTimeout(resolve, 50));
  await drop(first);
  works[0]!.resolve('meanwhile');
  let hasLeft = false;
  // With the connection down, leaving first waits for the next one, so its event queues behind the
  // held answer.
  void line.leave().then(() => {
    hasLeft = true;
  });
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(hasLeft).toBe(false);

  // Call 1 is still being worked on and 2 is above the latest call, so neither is reported as
  // lost.
  const second = await connect('?again', 0, [
    [1, 'work'],
    [2, 'not arrived'],
  ]);
  const expected = [
    ['done', 0, 'meanwhile'],
    ['event', 'runtime:leave', []],
  ];
  await expect.poll(() => heard).toEqual(expected);
  expect(arrived).toEqual([2]);
  works[1]!.resolve('later');
  await expect.poll(() => heard.at(-1)).toEqual(['done', 1, 'later']);
  second.send(JSON.stringify(['tell', 'runtime:left', []]));
  await expect.poll(() => hasLeft).toBe(true);
});

it('sends an answer again that was on its way, and says that one is lost which was too long to keep', async () => {
  const { heard, connect, drop } = await startLine();
  handle('text', (_, length: number) => 'x'.repeat(length));
  const first = await connect();
  // An answer is kept below 4,000,000 / 4 = 1,000,000 characters: that to call 0 fits, while that
  // to call 1 leaves only an empty entry in the replay.
  for (const [at, length] of [2, 2_000_000].entries()) first.send(JSON.stringify(['call', at, 'text', [length]]));
  await expect.poll(() => heard.length).toBe(2);
  await drop(first);
  heard.length = 0;
  await connect('?again', 0, [
    [0, 'text'],
    [1, 'text'],
  ]);
  // Call 0 is reported as failed too, after its replayed answer, hence the search for one entry
  // instead of an exact list.
  await expect.poll(() => heard.map(([kind, id]) => [kind, id])).toContainEqual(['failed', 1]);
  expect(heard[0]).toEqual(['done', 0, 'xx']);
});

it('hands a socket on to another process for a ticket that is good once, for the page that has it', async () => {
  const [page, other] = [await startLine(), await startLine()];
  const handOver = vi.fn((_message, _request, stream: Duplex) => stream.end('HTTP/1.1 418 Taken\r\n\r\n') !== null);
  const ended = new Promise(() => {});
  const offer = async () => {
    const ending = page.line.sendPortTo({ handOver, ended } as never, 'port', [], 'note');
    await expect.poll(() => page.heard.length).toBeGreaterThan(0);
    const [, , [, ticket]] = page.heard.splice(0)[0] as [string, string, [number, string]];
    // Wrapped in an object, since returning the promise itself would make the caller wait for the
    // port's end.
    return { ending, ticket };
  };
  // The ws client fails with a message that ends in the status code.
  const answerTo = ({ connect }: typeof page, ticket: string) =>
    connect(`?port=${ticket}`).catch((error) => Number(error.message.slice(-3)));
  await page.connect();
  const { ending, ticket } = await offer();
  // Each line has its own tickets, so trying this one at the wrong page does not use it up.
  expect([await answerTo(other, ticket), handOver.mock.calls.length]).toEqual([403, 0]);
  expect([await answerTo(page, ticket), await answerTo(page, ticket)]).toEqual([418, 403]);
  expect(handOver.mock.calls).toMatchObject([['note', { method: 'GET' }, {}, {}]]);

  const late = await offer();
  // A new load clears the unused ticket and ends both ports, even the one already handed over.
  await page.connect();
  expect([await answerTo(page, late.ticket), await ending, await late.ending]).toEqual([403, 'gone', 'gone']);
});
