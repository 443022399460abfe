import type { SecureContext } from 'node:tls';
import type { WebCall, WebReply } from '@lumivane/core/sync';
import type { Dispatcher, Pool } from 'undici';

/** From so many files on it is worth loading what gets them. */
const MANY = 100;
const CONNECTIONS = 32;
/** Idle connections are given up before the five seconds after which servers commonly do. */
export const IDLE = 4000;
/** Milliseconds without a sign of the server, whatever the cause, after which a file is asked for in the common way. */
const PATIENCE = 10_000;
const LARGEST = 64 * 2 ** 20;
/** Of a file that is sent: larger ones need the watch over a slow line that the common way keeps. */
const LARGEST_SENT = 16 * 1024;

let asked = 0;
let library: typeof import('undici') | undefined;
/** By origin. Null for a server that has redirected, refused or kept waiting: it is asked in the common way from then on. */
const pools = new Map<string, Pool | null>();

export interface QuickCall {
  /** Null when the common way has to be gone. */
  reply: Promise<WebReply | null>;
  destroy(error: Error): void;
}

function begin(pool: Pool, path: string, { method, headers, body }: WebCall, onUnfit: () => void): QuickCall {
  const { promise: reply, resolve, reject } = Promise.withResolvers<WebReply | null>();
  let head: Omit<WebReply, 'body'>;
  let chunks: Buffer[] = [];
  let size = 0;
  let isOver = false;
  let request: Dispatcher.DispatchController | undefined;
  const end = (result: WebReply | null) => {
    isOver = true;
    clearTimeout(watch);
    resolve(result);
  };
  const giveUp = () => {
    onUnfit();
    end(null);
    request?.abort(new Error('Not in this way'));
  };
  const watch = body ? undefined : setTimeout(giveUp, PATIENCE);
  pool.dispatch(
    {
      path,
      method: method as Dispatcher.HttpMethod,
      headers: { 'User-Agent': 'Lumivane', ...headers },
      body: body ?? null,
      headersTimeout: 0,
      bodyTimeout: 0,
    },
    {
      onRequestStart(controller) {
        request = controller;
        if (isOver) controller.abort(new Error('Too late'));
      },
      onResponseStart(_, status, found) {
        head = { status, headers: found as Record<string, string> };
        [chunks, size] = [[], 0];
        // Asked for again, a file costs only time. One that is sent again can meet itself.
        const isUnfit = body ? status >= 300 && status < 400 : status > 200 && status !== 404;
        if (isUnfit) giveUp();
        else if (status === 204) end({ ...head, body: Buffer.alloc(0) });
      },
      onResponseData(_, chunk) {
        watch?.refresh();
        chunks.push(chunk);
        size += chunk.length;
        if (size > LARGEST) giveUp();
      },
      onResponseEnd: () => end({ ...head, body: chunks.length === 1 ? chunks[0]! : Buffer.concat(chunks) }),
      onResponseError(_, { message }) {
        if (!isOver && message === 'bad response') onUnfit();
        end(null);
      },
    },
  );
  return {
    reply,
    destroy(error) {
      reject(error);
      end(null);
      request?.abort(error);
    },
  };
}

/**
 * Gets or sends one of many small files with half of the work. Null where the common way has to be gone, which bears with
 * more servers and tells what is wrong.
 */
export function quickCall(call: WebCall, trusted: () => SecureContext): QuickCall | null {
  const { method, url, headers, body, timeout, breaksOff } = call;
  // Under a condition no server takes a file a second time.
  const isGuarded = Boolean(headers?.['If-Match'] ?? headers?.['If-None-Match']);
  const isSent = method === 'PUT' && isGuarded && body instanceof Uint8Array && body.length <= LARGEST_SENT;
  if (timeout || breaksOff || !(method === 'GET' || isSent)) return null;
  if (++asked === MANY)
    import('undici').then(
      (found) => {
        library = found;
      },
      () => {},
    );
  if (!library) return null;
  const { protocol, origin, pathname, search } = new URL(url);
  if (!pools.has(origin)) {
    const connect = { timeout: PATIENCE, ...(protocol === 'https:' && { secureContext: trusted() }) };
    pools.set(origin, new library.Pool(origin, { connections: CONNECTIONS, keepAliveTimeout: IDLE, connect }));
  }
  const pool = pools.get(origin);
  return pool ? begin(pool, pathname + search, call, () => pools.set(origin, null)) : null;
}
