// Pi and its commands know only a fake key. This loopback server puts the real one into each request.
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { PassThrough, Transform } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { fitBody, refusesSummaries, withShorterAnswer } from '@lumivane/ai/requests';
import { parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { Agent, fetch, Headers, type Response } from 'undici';
import { explainAiError } from '../models/index.ts';
import { goesInCircles } from './answer-room.ts';
import { withReason } from './reply-end.ts';

export interface ProxyAuth {
  key: string;
  /** In place of the route's upstream. */
  baseUrl?: string;
  /** Null removes a header. */
  headers?: Record<string, string | null>;
}

export interface RouteOptions {
  upstream: string;
  /** Asked for every request, so that a renewed token serves at once. */
  auth(): Promise<ProxyAuth>;
  /** The real key is a Claude subscription's, which Pi must be able to tell by the fake one. */
  oat?: boolean;
  /** Loads the local model that a request names, and holds it until `release`. */
  prepare?(body: Uint8Array, signal: AbortSignal): Promise<{ upstream: string; key?: string; release(): void }>;
  /** Changes what Pi asks for. The path may name the model. */
  adapt?(body: Buffer, path: string): Promise<Buffer>;
}

type Route = RouteOptions & { host: string; fake: string };

export const SUBSCRIPTION_MARK = 'sk-ant-oat';
/** That of another route too: a subagent may ask another provider's model, and knows only its conversation's key. */
const FAKE_KEY = /sk(?:-ant-oat)?-lumivane-[\da-f]{32}/g;
const DROP = ['host', 'connection', 'content-length', 'transfer-encoding', 'accept-encoding'];
const DROP_BACK = ['content-encoding', 'content-length', 'transfer-encoding', 'connection'];

/** For a server that asks for no key, people enter a letter or a word. Taken out of an error, it would leave no sense. */
const LEAST_SECRET = 8;
const OWN_ERROR = 'lumivane_proxy';

/** What kept a request from reaching its vendor, out of the text in which Pi reports it. */
export function proxyFailure(report = ''): string | undefined {
  const [, message] = new RegExp(`"message":("(?:[^"\\\\]|\\\\.)*"),"code":"${OWN_ERROR}"`).exec(report) ?? [];
  return message && JSON.parse(message);
}

/** A local model may think for longer than the usual five minutes. */
const dispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0 });
const routes = new Map<string, Route>();
const ids = new Map<string, string>();
let listening: Promise<Server> | undefined;

const withKey = (text: string, key: string): string => text.replace(FAKE_KEY, () => key);

function outgoingHeaders({ headers }: IncomingMessage, { key, headers: extra = {} }: ProxyAuth): Headers {
  const sent = new Headers();
  for (const [name, value] of Object.entries(headers))
    if (typeof value === 'string' && !DROP.includes(name)) sent.set(name, withKey(value, key));
  for (const [name, value] of Object.entries(extra)) if (value === null) sent.delete(name);
  for (const [name, value] of Object.entries(extra)) if (value !== null) sent.set(name, value);
  return sent;
}

/** Pi's own requests are as the application's would be. */
function fitted(body: Buffer, host: string, summaries = true): Buffer | string {
  const asked = parseJson(body.toString());
  const sent = fitBody(asked, host, { summaries });
  return sent === asked ? body : JSON.stringify(sent);
}

/** Words at which Pi doesn't ask again. It would take these refusals for those of a busy minute. */
function withoutRetry(refusal: string, status: number): string {
  const kind = explainAiError(`${status}: ${refusal}`, '')?.kind;
  if (kind !== 'limit' && kind !== 'quota') return refusal;
  return refusal.replace(/"error"\s*:\s*\{/, '$&"note":"A matter of plan or billing, which no retry cures",');
}

/** Joins what came from the vendor in one go: each piece costs Pi as much as a long one would. The first never waits. */
function joined(): Transform {
  return new Transform({
    transform(chunk, _encoding, done) {
      this.push(chunk);
      setImmediate(done);
    },
    writev(waiting, done) {
      this._write(Buffer.concat(waiting.map(({ chunk }) => chunk)), waiting[0]!.encoding, done);
    },
  });
}

/** A vendor's error or redirect may quote what it was sent. */
async function passBack(reply: Response, response: ServerResponse, { fake, host }: Route, key: string): Promise<void> {
  const masked = (text: string) =>
    key.length < LEAST_SECRET ? text : text.split(encodeURIComponent(key)).join(fake).split(key).join(fake);
  const headers = [...reply.headers].filter(([name]) => !DROP_BACK.includes(name));
  response.writeHead(
    reply.status,
    headers.flatMap(([name, value]) => [name, reply.ok ? value : masked(value)]),
  );
  const isChat = new URL(reply.url).pathname.endsWith('/chat/completions');
  if (reply.ok && reply.body)
    await pipeline(reply.body, joined(), isChat ? withReason(host) : new PassThrough(), response);
  else response.end(withoutRetry(masked(await reply.text()), reply.status));
}

function refuse(response: ServerResponse, status: number, message: string): void {
  response.writeHead(status, { 'Content-Type': 'application/json' });
  response.end(
    JSON.stringify({
      type: 'error',
      error: { type: status < 500 ? 'invalid_request_error' : 'api_error', message, code: OWN_ERROR },
    }),
  );
}

async function forward(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const [, id = '', host, path = '', query = ''] =
    /^\/([\da-f]{32})\/([^/?]*)([^?]*)(.*)$/.exec(request.url ?? '') ?? [];
  const route = routes.get(id);
  if (!route || request.method !== 'POST' || host !== route.host) return void response.writeHead(404).end();

  const closed = new AbortController();
  const { signal } = closed;
  let release: (() => void) | undefined;
  function letGo(): void {
    release?.();
    release = undefined;
  }
  response.on('close', () => {
    closed.abort();
    letGo();
  });

  const [known, asked] = await Promise.all([route.auth(), buffer(request)]);
  if (goesInCircles(asked))
    return refuse(response, 400, tx('模型的回复到了长度上限还没写完。请缩短内容，或换一个模型'));
  const body = (await route.adapt?.(asked, path).catch(() => asked)) ?? asked;
  let auth = known;
  async function target(): Promise<string> {
    letGo();
    const prepared = await route!.prepare?.(body, signal);
    release = prepared?.release;
    if (signal.aborted) letGo();
    // Each local engine has a key of its own.
    if (prepared?.key) auth = { ...known, key: prepared.key };
    const upstream = prepared?.upstream ?? auth.baseUrl ?? route!.upstream;
    return upstream.replace(/\/$/, '') + path + withKey(query, encodeURIComponent(auth.key));
  }
  let fitting = fitted(body, host);
  function send(url: string): Promise<Response> {
    const headers = outgoingHeaders(request, auth);
    return fetch(url, { method: 'POST', headers, body: fitting, signal, dispatcher, redirect: 'manual' });
  }

  let reply = await send(await target()).catch(async (error) => {
    if (!route.prepare || signal.aborted) throw error;
    // The local engine may just have ended.
    return target()
      .then(send)
      .catch(({ message }) => Promise.reject(new Error(tx('连不上本地模型的引擎：{e}', { e: message }))));
  });
  const refusal = reply.ok ? '' : await reply.clone().text();
  const shorter = refusal ? withShorterAnswer(parseJson(String(fitting)), refusal) : undefined;
  if (refusesSummaries(refusal) || shorter) {
    fitting = shorter ? JSON.stringify(shorter) : fitted(body, host, false);
    reply = await send(await target());
  }
  await passBack(reply, response, route, auth.key);
}

async function listen(): Promise<Server> {
  const server = createServer((request, response) =>
    forward(request, response).catch((error) => {
      if (response.headersSent) return void response.destroy();
      const message = [error.message, error.cause?.code].filter(Boolean).join(': ');
      refuse(response, 502, message);
    }),
  );
  await once(server.listen(0, '127.0.0.1').unref(), 'listening');
  return server;
}

/** A name keeps its address and key. The vendor's host stays in the address, from which Pi guesses its dialect. */
export async function proxyRoute(name: string, options: RouteOptions): Promise<{ baseUrl: string; key: string }> {
  const id = ids.get(name) ?? randomBytes(16).toString('hex');
  const { host } = new URL(options.upstream);
  const fake = `${options.oat ? SUBSCRIPTION_MARK : 'sk'}-lumivane-${id}`;
  ids.set(name, id);
  routes.set(id, { ...options, host, fake });
  listening ??= listen();
  const server = await listening.catch((error) => {
    listening = undefined;
    throw error;
  });
  return { baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/${id}/${host}`, key: fake };
}

/** Forgets the routes whose names begin like this. */
export function proxyDrop(scope: string): void {
  for (const [name, id] of ids) {
    if (!name.startsWith(`${scope}|`)) continue;
    ids.delete(name);
    routes.delete(id);
  }
}

export async function proxyClose(): Promise<void> {
  const closing = listening;
  listening = undefined;
  routes.clear();
  ids.clear();
  (await closing)?.close().closeAllConnections();
}
