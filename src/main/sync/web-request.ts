import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createSecureContext, getCACertificates, type SecureContext } from 'node:tls';
import { tx } from '@lumivane/core/i18n';
import type { WebCall, WebReply, WebRequest } from '@lumivane/core/sync';
import { IDLE, quickCall } from './quick-call.ts';

/** A body that is read anew for each try. */
export interface StreamedBody {
  size: number;
  open(): Readable;
}

const TIMEOUT = 120_000;
/** Milliseconds that a server gets to clear up after a broken line. */
const NOTICING = 500;
const MOST_REDIRECTS = 10;
/** Of a reply that is held in memory; large files are streamed. */
const LARGEST_REPLY = 256 * 2 ** 20;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

const pooling = { keepAlive: true, timeout: IDLE };
const plain = { module: http, agent: new http.Agent(pooling) };
let secureContext: SecureContext | undefined;
let secureAgent: https.Agent | undefined;

/** Trusts what the system trusts too: a server at home or at work often has a certificate of its own. */
function trusted(): SecureContext {
  secureContext ??= createSecureContext({ ca: [...getCACertificates(), ...getCACertificates('system')] });
  return secureContext;
}

function secure() {
  secureAgent ??= new https.Agent({ ...pooling, secureContext: trusted() });
  return { module: https, agent: secureAgent };
}

class NetworkError extends Error {}

/** Files on their way. Short calls are never cut off: the reply to one may hold a new sign-in token. */
const transfers = new Set<{ destroy(error: Error): unknown }>();

export function stopTransfers(): void {
  // An error of its own, else the call would be repeated as on a connection that the server has closed.
  for (const request of transfers) request.destroy(new NetworkError(tx('同步停下了')));
}

function networkError(error: unknown): NetworkError {
  if (error instanceof NetworkError) return error;
  const { code, message } = error as NodeJS.ErrnoException;
  const v0 = code ?? message;
  const text = /SELF_SIGNED|UNABLE_TO_(?:VERIFY|GET_ISSUER)/.test(v0)
    ? tx('这台电脑不信任网盘的证书（{v0}）。如果是你自己的服务器，把它的证书装进系统，再重新打开 Lumivane', { v0 })
    : tx('连不上网盘：{v0}', { v0 });
  return new NetworkError(text, { cause: error });
}

/** Resolves when the reply begins. A failure of the streamed body is passed on as it is. */
function begin(call: WebCall, streamed?: StreamedBody, isRetry = false): Promise<IncomingMessage> {
  const { method, url, body, timeout = TIMEOUT } = call;
  return new Promise((resolve, reject) => {
    const size = streamed?.size ?? (body === undefined ? undefined : Buffer.byteLength(body));
    const headers = {
      'User-Agent': 'Lumivane',
      ...call.headers,
      ...(size !== undefined && { 'Content-Length': size }),
    };
    const { module, agent } = /^https:/i.test(url) ? secure() : plain;
    let request: http.ClientRequest;
    try {
      request = module.request(url, { method, headers, agent, timeout });
    } catch (error) {
      throw networkError(error);
    }
    if (/^(?:GET|PUT|POST|PATCH)$/.test(method) && typeof body !== 'string') {
      transfers.add(request);
      request.on('close', () => transfers.delete(request));
    }
    let reply: IncomingMessage | undefined;
    let hasBodyFailed = false;
    request.on('timeout', () => (reply ?? request).destroy(new NetworkError(tx('网络超时'))));
    request.on('response', (response) => {
      reply = response;
      // A server may refuse an upload before it has all of it.
      if (streamed) response.on('end', () => request.writableEnded || request.destroy());
      resolve(response);
    });
    request.on('error', (error: NodeJS.ErrnoException) => {
      const wasClosed = request.reusedSocket && (error.code === 'ECONNRESET' || error.code === 'EPIPE');
      if (reply || hasBodyFailed) return;
      if (wasClosed && !isRetry && method !== 'POST' && method !== 'PATCH') resolve(begin(call, streamed, true));
      else reject(networkError(error));
    });
    if (call.breaksOff)
      return void request.write(body!.slice(0, body!.length >> 1), () => {
        hasBodyFailed = true;
        request.destroy();
        setTimeout(reject, NOTICING, new NetworkError(tx('网络超时')));
      });
    if (!streamed) return void request.end(body);
    const source = streamed.open().on('error', (error) => {
      if (request.destroyed) return;
      hasBodyFailed = true;
      reject(error);
    });
    pipeline(source, request).catch(() => {});
  });
}

/** The call that a redirect asks for. A sign-in goes to no other server, and never from HTTPS to HTTP. */
function redirected(call: WebCall, status: number, location: string): WebCall {
  const [from, to] = [new URL(call.url), new URL(location, call.url)];
  const isUpgrade = to.hostname === from.hostname && from.protocol === 'http:' && to.protocol === 'https:';
  const isTrusted = to.origin === from.origin || isUpgrade;
  const site = call.url.split('/', 3).join('/');
  const headers = Object.entries(call.headers ?? {})
    .filter(([name]) => isTrusted || !/^authorization$/i.test(name))
    // Servers refuse to move a file to what looks like another server.
    .map(([name, value]) => [name, value.replaceAll(site, to.origin)]);
  const becomesGet = status === 303 || (status < 303 && call.method === 'POST');
  return {
    ...call,
    url: to.href,
    headers: Object.fromEntries(headers),
    ...(becomesGet && { method: 'GET', body: undefined }),
  };
}

/** Follows redirects, and gives the last reply with its body unread. */
export async function exchange(call: WebCall, streamed?: StreamedBody): Promise<IncomingMessage> {
  const hasPassword = call.headers?.Authorization?.startsWith('Basic ');
  for (let redirects = 0; ; redirects++) {
    const reply = await begin(call, call.method === 'GET' ? undefined : streamed);
    const { statusCode = 0, headers } = reply;
    if (statusCode === 401 && hasPassword && !call.headers?.Authorization) {
      reply.destroy();
      const { origin } = new URL(call.url);
      throw new NetworkError(
        tx('网盘把请求转到了 {origin}，密码不会跟过去。如果它搬了家，请在设置里改地址', { origin }),
      );
    }
    if (!REDIRECTS.has(statusCode) || !headers.location || redirects === MOST_REDIRECTS) return reply;
    reply.on('error', () => {}).resume();
    call = redirected(call, statusCode, headers.location);
  }
}

export const headOf = ({ statusCode = 0, headers }: IncomingMessage): Omit<WebReply, 'body'> => ({
  status: statusCode,
  headers: headers as Record<string, string>,
});

/** The body, piece by piece; fails for one that is cut. */
export async function* bodyOf(reply: IncomingMessage): AsyncIterable<Buffer> {
  try {
    yield* reply;
  } catch (error) {
    throw networkError(error);
  }
}

export function readReply(reply: IncomingMessage): Promise<WebReply> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    reply.on('data', (chunk) => {
      size += chunk.length;
      if (size > LARGEST_REPLY) reply.destroy(new NetworkError(tx('网盘的回答大得不正常')));
      else chunks.push(chunk);
    });
    reply.on('end', () =>
      resolve({ ...headOf(reply), body: chunks.length === 1 ? chunks[0]! : Buffer.concat(chunks) }),
    );
    reply.on('error', (error) => reject(networkError(error)));
    if (reply.destroyed) reject(networkError(reply.errored ?? { code: 'ECONNRESET' }));
  });
}

async function askQuickly(call: WebCall): Promise<WebReply | null> {
  const file = quickCall(call, trusted);
  if (!file) return null;
  transfers.add(file);
  const watch = call.body && setTimeout(() => file.destroy(new NetworkError(tx('网络超时'))), TIMEOUT);
  return file.reply.finally(() => {
    clearTimeout(watch);
    transfers.delete(file);
  });
}

/** The time-out counts from the last byte that moved, so that a large file may take as long as it needs. */
export const webRequest: WebRequest = async (call) => (await askQuickly(call)) ?? readReply(await exchange(call));
