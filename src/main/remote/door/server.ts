/*
 * Runs the HTTP and WebSocket server that phones reach. A request or upgrade first ends the
 * silence timer of its connection and passes the check of its headers in `refusalOf`; only then do
 * path, open state and login decide who answers. `start` and `stop` share `server`, `sockets` and
 * `port` with the event handlers, which compare themselves with `server` because an ended one may
 * still report something. Plain requests answer failures through `fail`, while upgrades have only
 * a raw stream and write their refusals by hand.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { BOT_SOCKET_PATH } from '@lumivane/core/bots';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type WebSocket, WebSocketServer } from 'ws';
import { type GuardCtx, guardRequest } from '../guards/index.ts';
import type { Device } from '../settings/index.ts';
import type { BotSockets } from './bot-sockets.ts';
import type { LoginDesk, PageAbout } from './login.ts';
import type { createPairing } from './pairing.ts';
import { answerQueryVector, type QueryVectors } from './query-vector.ts';
import { headersOf, sendJson } from './requests.ts';
import { type BytesApart, sendBytes } from './send-bytes.ts';
import { serveStatic } from './static-files.ts';
import { watchStrangers } from './strangers.ts';

const LARGEST_MESSAGE = 512 * 1024 * 1024;
const BYTES_PATH = '/bytes/';
/** Many more than the phones of one person need. Strangers could else use up what the computer needs to open files. */
const MOST_CONNECTIONS = 1000;

export interface ServerPorts {
  /** Folder of the built pages. */
  pages: string;
  login: LoginDesk;
  pairing: ReturnType<typeof createPairing>;
  vectors: QueryVectors;
  guardContext(): Omit<GuardCtx, 'visit'>;
  /** Whether remote access is on. While only a code is offered, nothing but pairing is answered. */
  isOpen(): boolean;
  /** A phone's page has opened its connection. */
  onSocket(socket: WebSocket, device: Device, page: PageAbout): void;
  /** Bytes that such a page was told to fetch. */
  bytesApart(name: string): BytesApart | undefined;
  /** Takes the sockets of other bot hosts and phone apps. */
  bots?: Pick<BotSockets, 'onUpgrade' | 'stop'>;
  /** The routes below `/live/`. */
  live?(
    request: IncomingMessage,
    response: ServerResponse,
    address: URL,
    device: Device,
    signed: boolean,
  ): Promise<void>;
  /** The server began to listen, ended or failed. */
  changed(): void;
}

const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** The server that paired devices reach, on all of this computer's addresses. */
export function createRemoteServer(ports: ServerPorts) {
  const { login, pairing } = ports;
  const strangers = watchStrangers();
  let server: Server | undefined;
  let sockets: WebSocketServer | undefined;
  let port = 0;
  let error: string | null = null;

  /** The status line of a refusal, or nothing when the request may pass. */
  function refusalOf(request: IncomingMessage): string | undefined {
    const headers = headersOf(request);
    // Without the query, so that what an address carries there stays out of the log. The cuts here
    // and below keep one log line short.
    const path = (request.url ?? '').split('?')[0]?.slice(0, 200);
    // Only opening the start page as a document is a visit, which the guard lets through from
    // another site's link. A script's fetch of `/` is none.
    const visit = request.method === 'GET' && path === '/' && headers['sec-fetch-dest'] === 'document';
    const verdict = guardRequest(headers, { ...ports.guardContext(), visit });
    if (verdict.ok) return undefined;
    const shown = (name: string) => String(headers[name] ?? '').slice(0, 80);
    const asked = { request: `${request.method} ${path}`, host: shown('host'), origin: shown('origin') };
    console.warn(
      tx('[remote] 拒绝 {request}：{why}不合格（Host={host} Origin={origin}）', { ...asked, why: verdict.why }),
    );
    if (process.env.KQ_REMOTE_HOST_CHECK === 'log') return undefined;
    return verdict.status === 421 ? '421 Misdirected Request' : '403 Forbidden';
  }

  function allowEmbedding({ headers }: IncomingMessage, response: ServerResponse): void {
    if (!headers.origin) return;
    response.setHeader('access-control-allow-origin', headers.origin);
    // The answer names the asking origin, so a cache must not hand it to another one.
    response.setHeader('vary', 'Origin');
    response.setHeader('access-control-allow-headers', 'authorization, content-type, x-jx-body-sha256');
    response.setHeader('access-control-allow-methods', 'POST, OPTIONS');
  }

  /** Answers an unexpected failure, unless an answer is on its way already. */
  const fail = (response: ServerResponse, body: (message: string) => unknown) => (reason: unknown) => {
    console.error('[remote]', reason);
    // Once the headers are out, the status cannot change any more. Cutting the connection at least
    // shows the client that the answer is incomplete.
    if (response.headersSent) response.destroy();
    else sendJson(response, 500, body(messageOf(reason)));
  };

  async function embed(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const who = login.authenticate(request, '/embed');
    if (!who.ok) return login.sendAuthFail(response, who);
    await answerQueryVector(ports.vectors, request, response, who.signed);
  }

  async function live(request: IncomingMessage, response: ServerResponse, address: URL): Promise<void> {
    const who = login.authenticate(request, '/live');
    if (!who.ok) return login.sendAuthFail(response, who);
    if (!ports.live) return sendJson(response, 404, {});
    // Only after the login: from here on the connection no longer takes one of the places that its
    // address has for strangers.
    strangers.know(request.socket);
    await ports.live(request, response, address, who.device, who.signed);
  }

  async function route(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const refusal = refusalOf(request);
    // The refusal is a whole status line for the sake of upgrades; its first three characters are
    // the code, as in `421 Misdirected Request`.
    if (refusal) return sendJson(response, Number(refusal.slice(0, 3)), {});
    const address = URL.parse(request.url ?? '', 'http://computer');
    if (!address) return sendJson(response, 400, {});
    const { method } = request;
    const { pathname: path } = address;
    const isPost = method === 'POST';
    // Pairing and ping come before the question whether remote access is on, since a phone must be
    // able to pair while only a code is offered.
    if (isPost && path === '/pair')
      return pairing.onPair(request, response).catch(fail(response, () => ({ error: tx('配对失败') })));
    if (path === '/ping') return pairing.onPing(request, response, address.searchParams);
    const needsLogin =
      (isPost && path === '/ticket') || path === '/check' || path === '/embed' || path.startsWith('/live/');
    // Not a refusal of the device: its page would forget its pairing.
    if (needsLogin && !ports.isOpen()) return sendJson(response, 503, {});
    if (isPost && path === '/ticket') return login.answerTicket(request, response);
    if (path === '/check') {
      const who = login.authenticate(request, '/check');
      return who.ok ? sendJson(response, 200, {}) : login.sendAuthFail(response, who);
    }
    if (path === '/embed') allowEmbedding(request, response);
    // A browser sends this preflight without the authorization header, so it has to be answered
    // before `embed` asks for a login.
    if (path === '/embed' && method === 'OPTIONS') return void response.writeHead(204).end();
    if (path === '/embed' && isPost)
      return embed(request, response).catch(fail(response, (message) => ({ error: message })));
    if (path.startsWith('/live/'))
      return live(request, response, address).catch(fail(response, (message) => ({ error: message })));
    // The routes above have taken their own methods by now; what is left, bytes and pages, is only
    // read. A POST to `/check` never gets here, one to `/` does and gets 405.
    if (method !== 'GET') return sendJson(response, 405, {});
    // While remote access is off the bytes count as not found, and `sendBytes` answers 404. For
    // `/bytes/abc` the name is `abc`.
    if (path.startsWith(BYTES_PATH))
      return sendBytes(
        login,
        request,
        response,
        ports.isOpen() ? ports.bytesApart(path.slice(BYTES_PATH.length)) : undefined,
      );
    await serveStatic(ports.pages, request, response, address);
  }

  function upgrade(request: IncomingMessage, stream: Duplex, head: Buffer) {
    // Node hands the stream over without its own error handler; an `error` event that nobody
    // listens to would end the process.
    stream.on('error', () => stream.destroy());
    // An upgrade does not pass through the callback of `createServer`, so the silence timer has to
    // be ended here too.
    strangers.heard(request.socket);
    const refuse = (status: string) => {
      // There is no response object for an upgrade. The stream is destroyed only after the status
      // line has been written out.
      stream.end(`HTTP/1.1 ${status}\r\nconnection: close\r\n\r\n`, () => stream.destroy());
    };
    const refusal = refusalOf(request);
    if (refusal) return refuse(refusal);
    if (!ports.isOpen()) return refuse('503 Service Unavailable');
    const address = URL.parse(request.url ?? '', 'http://computer');
    if (address?.pathname === BOT_SOCKET_PATH && ports.bots) return ports.bots.onUpgrade(request, stream, head);
    if (address?.pathname !== '/ws') return refuse('401 Unauthorized');
    const who = login.loginOfSocket(request, address.searchParams);
    // `refused` holds a status line, which goes out as it is.
    if ('refused' in who) return refuse(who.refused);
    strangers.know(request.socket);
    sockets?.handleUpgrade(request, stream, head, (socket) => ports.onSocket(socket, who.device, who.page));
  }

  // Takes back the running state but leaves `error`, so that `state` can still tell why a start
  // failed.
  function forget(): void {
    server = undefined;
    sockets = undefined;
    port = 0;
  }

  return {
    // Running means that it listens: between `start` and the listening callback `exists` is true
    // already, while `port` is still 0.
    state: () => ({ running: port > 0, port, error }),
    exists: (): boolean => server !== undefined,
    /** Resolves once it listens, or has failed; `state` then says which. */
    async start(wanted: number): Promise<void> {
      if (server) return;
      error = null;
      const settled = Promise.withResolvers<void>();
      const made = createServer((request, response) => {
        strangers.heard(request.socket);
        // Catches what the routes with a `catch` of their own did not; the client gets an empty
        // object, and the reason goes to the log.
        route(request, response).catch(fail(response, () => ({})));
      });
      made.maxConnections = MOST_CONNECTIONS;
      // Set before it listens, since the handlers below recognise their own server by it.
      server = made;
      // It has no port of its own: `upgrade` hands it a stream once the login is done. A larger
      // message ends its connection.
      sockets = new WebSocketServer({ noServer: true, maxPayload: LARGEST_MESSAGE });
      // Counts from the TCP connection on, before a request is there, so that silent ones count
      // too.
      made.on('connection', strangers.meet);
      made.on('upgrade', upgrade);
      made.on('error', (reason) => {
        // A server that was stopped or replaced must not wipe the state of its successor.
        if (server !== made) return;
        const taken = isRecord(reason) && 'code' in reason && reason.code === 'EADDRINUSE';
        error = taken ? tx('端口 {port} 被别的程序占用了', { port: wanted }) : messageOf(reason);
        made.close();
        // Before `changed`, so that whoever then asks for `state` sees the server gone and the
        // error set.
        forget();
        ports.changed();
        settled.resolve();
      });
      made.listen(wanted, '0.0.0.0', () => {
        const address = made.address();
        // The port is read back from the system, which picks a free one when `wanted` is 0.
        if (server === made && typeof address === 'object' && address) port = address.port;
        ports.changed();
        settled.resolve();
      });
      await settled.promise;
    },
    /** Ends every connection, also those that are idle: nobody goes on over one that was opened before. */
    stop(): void {
      // `closeAllConnections` does not touch sockets that were upgraded, and closing the WebSocket
      // server leaves its clients open, so they are ended one by one. `terminate` does not wait
      // for the other side.
      for (const socket of sockets?.clients ?? []) socket.terminate();
      ports.bots?.stop();
      sockets?.close();
      server?.close();
      // `close` alone only refuses new connections and would let a running request go on.
      server?.closeAllConnections();
      // Last, since the lines above still need `server` and `sockets`.
      forget();
    },
  };
}
