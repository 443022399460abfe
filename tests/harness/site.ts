import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import { type AddressInfo, createServer as createDoor } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import { currentScope } from './scope.ts';

/** Give it to `startApplication` as `env`: every host under `.test` is then this machine, and no other exists. */
export const SITE_HOSTS = { KQ_TEST_HOST_RULES: 'MAP *.test 127.0.0.1, MAP * ~NOTFOUND, EXCLUDE 127.0.0.1' };

const PROBE = `<script>addEventListener('load', () => {
  const socket = new WebSocket('ws://' + location.host + location.pathname);
  socket.onmessage = async ({ data }) => {
    const [id, code] = JSON.parse(data);
    try { socket.send(JSON.stringify([id, await (0, eval)(code)])); } catch (error) { socket.send(JSON.stringify([id, String(error)])); }
  };
})</script>`;

/** A web site on loopback, for the built-in browser. Its pages, by path, are HTML or handlers; they forbid frames. */
export async function startSite(pages: Record<string, string | RequestListener>) {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    const { hostname, pathname, search } = new URL(request.url!, `http://${request.headers.host}`);
    requests.push(hostname + pathname + search);
    const page = pages[pathname];
    if (typeof page === 'function') return page(request, response);
    const mayBeFramed = pathname.includes('frame');
    const headers = { 'Content-Type': 'text/html; charset=utf-8', ...(!mayBeFramed && { 'X-Frame-Options': 'DENY' }) };
    response.writeHead(page === undefined ? 404 : 200, headers).end(`<!doctype html>${PROBE}${page ?? ''}`);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;

  const open = new Map<string, WebSocket>();
  const answers = new Map<number, unknown>();
  let count = 0;
  const sockets = new WebSocketServer({ server }).on('connection', (socket, { url }) => {
    open.set(url!, socket);
    socket
      .on('error', () => {})
      .on('message', (data) => answers.set(...(JSON.parse(String(data)) as [number, unknown])));
  });
  currentScope().resources.defer(() => {
    for (const socket of sockets.clients) socket.terminate();
    server.close().closeAllConnections();
  });

  return {
    port,
    /** Host, path and query of all that was asked for. */
    requests,
    url: (path = '/', host = 'site.test') => `http://${host}:${port}${path}`,
    /** The value of an expression in the latest page of this path, once that has loaded. */
    async run<Value = unknown>(path: string, code: string): Promise<Value> {
      const id = ++count;
      let asked: WebSocket | undefined;
      for (const end = Date.now() + 30_000; !answers.has(id); await sleep(5)) {
        if (Date.now() > end) throw new Error(`No answer from the page ${path} to: ${code}`);
        const socket = open.get(path);
        if (socket !== asked && socket?.readyState === socket?.OPEN) socket?.send(JSON.stringify([id, code]));
        asked = socket;
      }
      return answers.get(id) as Value;
    },
  };
}

/** A page that tries to reach `knocked` without a request, and then says "Tried". */
export async function startKnocking() {
  let count = 0;
  const door = createDoor((socket) => {
    count++;
    socket.on('error', () => {}).destroy();
  }).listen(0, '127.0.0.1');
  await once(door, 'listening');
  currentScope().resources.defer(() => void door.close());
  const address = `http://127.0.0.1:${(door.address() as AddressInfo).port}/`;
  return {
    knocked: () => count,
    page: `<p id=tries></p><iframe src="${address}"></iframe><script>
      const link = document.createElement('link');
      document.head.append(Object.assign(link, { rel: 'preconnect', href: '${address}' }));
      setTimeout(() => { tries.textContent = 'Tried'; }, 1000);
    </script>`,
  };
}

export type Site = Awaited<ReturnType<typeof startSite>>;
