/*
 * Tries `webRequest` and `stopTransfers` against real HTTP servers on the loopback address. Each
 * test writes a listener that plays one kind of server, then compares what the caller got with
 * what the listener saw. The lists of requests seen matter as much as the replies, since they show
 * whether a call was repeated. Several tests make a finished call first, because repeating depends
 * on whether a connection was in use before.
 */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, it, onTestFinished, vi } from 'vitest';
import { stopTransfers, webRequest } from './web-request.ts';

/**
 * Port 0 lets the system choose a free port, so servers of one test can stand side by side.
 * Closing alone would wait for connections that a listener has left hanging, hence
 * `closeAllConnections`. It has to be called inside a running test, as it registers its own
 * cleanup.
 */
async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, '127.0.0.1');
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

it('follows redirects with the body, and shows the password to no other server', async () => {
  // Sends the body back as it came, with the sign-in it was shown in `seen`; an empty `seen` means
  // that none arrived.
  const echo: RequestListener = (request, reply) =>
    request.pipe(reply.setHeader('seen', request.headers.authorization ?? ''));
  const other = await serve(echo);
  // Status 307 keeps method and body. `/near` stays on this server, while every other path leads
  // to one that differs only in its port, which is enough to be another origin.
  const url = await serve((request, reply) =>
    request.url === '/echo'
      ? echo(request, reply)
      : reply.writeHead(307, { location: request.url === '/near' ? '/echo' : other }).end(),
  );
  const put = (path: string) =>
    webRequest({ method: 'PUT', url: url + path, headers: { Authorization: 'secret' }, body: '字' });
  // The character is one unit of a string but three bytes in UTF-8, so an intact echo also shows
  // that the length is announced in bytes.
  expect(await put('/near')).toMatchObject({ headers: { seen: 'secret' }, body: Buffer.from('字') });
  expect(await put('/far')).toMatchObject({ headers: { seen: '' }, body: Buffer.from('字') });
});

it('moves a file within the server to which it is redirected', async () => {
  // Sends back the `Destination` it was given. The call names the former server there, and
  // `redirected` has to put the new origin in its place, not only in the URL.
  const url = await serve((request, reply) => reply.setHeader('seen', request.headers.destination ?? '').end());
  const former = await serve((_, reply) => reply.writeHead(301, { location: `${url}/a` }).end());
  const moved = await webRequest({ method: 'MOVE', url: `${former}/a`, headers: { Destination: `${former}/b` } });
  expect(moved.headers.seen).toBe(`${url}/b`);
});

it('breaks an upload off in the middle when asked to, and does not try again', async () => {
  const seen: string[] = [];
  const url = await serve((request, reply) => {
    if (request.method === 'GET') return void reply.end();
    // Breaking the line off raises an error on the server's side of the request, which would be
    // uncaught without this empty handler.
    request.on('data', (piece) => seen.push(String(piece))).on('error', () => {});
  });
  await webRequest({ method: 'GET', url });
  await expect(webRequest({ method: 'PUT', url, body: '12345678', breaksOff: true })).rejects.toThrow();
  // Half of eight characters is four. A second try would have added another '1234'.
  expect(seen).toEqual(['1234']);
});

it('tells of a server that has moved, not of a wrong password', async () => {
  const location = await serve((_, reply) => reply.writeHead(401).end());
  const url = await serve((_, reply) => reply.writeHead(301, { location }).end());
  // The second server is another origin, so it gets no password and answers 401. The message must
  // name that server's origin, which is just what `serve` returns.
  await expect(webRequest({ method: 'GET', url, headers: { Authorization: 'Basic x' } })).rejects.toThrow(location);
});

// The first two must end after 100 ms of silence, one before the reply has begun and one after.
// The third gets 20 seconds, so that the cut line and not the time-out decides the message.
it.each<[string, RequestListener, number, string]>([
  ['never comes', () => {}, 100, '网络超时'],
  ['stalls', (_, reply) => reply.write('half'), 100, '网络超时'],
  ['is cut', (_, reply) => reply.write('half', () => reply.destroy()), 20_000, '连不上网盘：ECONNRESET'],
])('fails for a reply that %s', async (_, listener, timeout, message) => {
  await expect(webRequest({ method: 'GET', url: await serve(listener), timeout })).rejects.toThrow(message);
});

it('cuts off files when it is stopped, and not a call that renews the sign-in', async () => {
  const asked: string[] = [];
  const url = await serve((request, reply) => {
    asked.push(request.method!);
    // Only the first call is answered at once. The 300 ms keep the upload and the renewal both
    // open while the transfers are stopped.
    if (asked.length > 1) setTimeout(() => reply.end('token'), 300);
    else reply.end();
  });
  // The stopped calls then go over a connection that was in use before, as those of a long run do.
  await webRequest({ method: 'GET', url });
  const file = webRequest({ method: 'PUT', url, body: Buffer.from('file') });
  const renewal = webRequest({ method: 'POST', url, body: 'grant_type=refresh_token' });
  // The expectation is attached before the stop, so that the rejection finds a handler waiting.
  const cut = expect(file).rejects.toThrow('同步停下了');
  await vi.waitUntil(() => asked.length === 3);
  stopTransfers();
  await cut;
  expect(await renewal).toMatchObject({ body: Buffer.from('token') });
  // One PUT shows that the stopped upload was not repeated. Sorting is needed because the two
  // calls may arrive in either order.
  expect(asked.sort()).toEqual(['GET', 'POST', 'PUT']);
});

it('gets many files whole, whatever happens to some on the way, and lets go of one when it is stopped', async () => {
  // Three ways to lose a reply: no answer at all, 4 of 9 announced bytes, and a cut in a body of
  // unannounced length.
  const faults: RequestListener[] = [
    (_, reply) => reply.destroy(),
    (_, reply) => reply.writeHead(200, { 'Content-Length': 9 }).write('half', () => reply.destroy()),
    (_, reply) => reply.write('half', () => reply.destroy()),
  ];
  const asked = new Set<string>();
  const url = await serve((request, reply) => {
    // The first part of the path picks the fault: `/1/7` gives `faults[1]`, while `/old` and
    // `/many` give none.
    const [path, fault] = [request.url!, faults[Number(request.url!.split('/')[1])]];
    if (path === '/old') reply.writeHead(302, { Location: '/new' }).end();
    else if (fault && !asked.has(path)) fault(request, reply);
    else if (path !== '/stuck') reply.end(path);
    // Noted only after the choice above, so a path meets its fault once and the next try gets the
    // whole body.
    asked.add(path);
  });
  const get = async (path: string) => String((await webRequest({ method: 'GET', url: url + path })).body);
  for (let n = 0; n < 100; n++) await get('/many');
  await import('undici');
  const stuck = expect(get('/stuck')).rejects.toThrow('同步停下了');
  await vi.waitUntil(() => asked.has('/stuck'));
  stopTransfers();
  await stuck;
  // Twenty paths for each of the three faults. As each body is its own path, a reply handed to the
  // wrong call would show.
  const paths = Array.from({ length: 60 }, (_, n) => `/${n % 3}/${n}`);
  expect(await Promise.all(paths.map(get))).toEqual(paths);
  expect(await get('/old')).toBe('/new');
});

it('sends many files, each once unless the server has closed the line or moved', async () => {
  const asked: string[] = [];
  const url = await serve(async (request, reply) => {
    const path = request.url!;
    const isWhole = (await text(request).catch(() => '')) === 'content';
    // Must be read before the push below, after which the path would always count as seen.
    const isFirst = !asked.includes(path);
    asked.push(path);
    if (path === '/closed' && isFirst) reply.destroy();
    else if (path === '/old') reply.writeHead(307, { Location: '/new' }).end();
    else if (path === '/busy') reply.writeHead(504).end();
    else if (path === '/written') reply.writeHead(204, { 'Content-Length': 9 }).end();
    else if (path !== '/stuck') reply.writeHead(isWhole ? 201 : 400).end();
  });
  const send = async (path: string) => {
    const headers = { 'If-None-Match': '*' };
    return (await webRequest({ method: 'PUT', url: url + path, headers, body: Buffer.from('content') })).status;
  };
  for (let n = 0; n < 100; n++) await send('/many');
  await import('undici');
  // Drops the hundred calls above, so that the list at the end counts only what follows.
  asked.length = 0;
  // Set before the call, so that its time-out of 120 seconds is made with the false clock and can
  // be run down at once.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const stuck = expect(send('/stuck')).rejects.toThrow('网络超时');
  await vi.waitUntil(() => asked.includes('/stuck'));
  vi.advanceTimersByTime(120_000);
  await stuck;
  vi.useRealTimers();
  // The 504 is handed on as a status and not tried again. The 204 announces nine bytes but has no
  // body, and the call must not wait for them.
  expect(await Promise.all(['/busy', '/written', '/closed', '/plain'].map(send))).toEqual([504, 204, 201, 201]);
  expect(await send('/old')).toBe(201);
  // `/closed` stands twice for the broken try and its repeat. `/old` was asked twice but `/new`
  // once: the first redirect is not followed, and the call starts over and follows the second.
  // `/stuck` stands once, as a time-out is not repeated.
  expect(asked.sort()).toEqual(['/busy', '/closed', '/closed', '/new', '/old', '/old', '/plain', '/stuck', '/written']);
});
