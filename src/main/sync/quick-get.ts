import type { SecureContext } from 'node:tls';
import type { WebCall, WebReply } from '@lumivane/core/sync';
import type { Dispatcher, Pool } from 'undici';

/** From so many files on it is worth loading what gets them. */
const MANY = 100;
const CONNECTIONS = 32;
/** Idle connections are given up before the five seconds after which servers commonly do. */
export const IDLE = 4000;
/** Milliseconds without a sign of the server, whatever the cause. */
const PATIENCE = 10_000;
const LARGEST = 64 * 2 ** 20;

let asked = 0;
let library: typeof import('undici') | undefined;
/** By origin. Null for a server that has redirected, refused or kept waiting: it is asked in the common way from then on. */
const pools = new Map<string, Pool | null>();

export interface QuickGet {
  /** Null when the file must be asked for in the common way. */
  reply: Promise<WebReply | null>;
  destroy(error: Error): void;
}

function get(pool: Pool, path: string, headers: WebCall['headers'], onUnfit: () => void): QuickGet {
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
  const watch = setTimeout(giveUp, PATIENCE);
  pool.dispatch(
    { path, method: 'GET', headers: { 'User-Agent': 'Lumivane', ...headers }, headersTimeout: 0, bodyTimeout: 0 },
    {
      onRequestStart(controller) {
        request = controller;
        if (isOver) controller.abort(new Error('Too late'));
      },
      onResponseStart(_, status, found) {
        head = { status, headers: found as Record<string, string> };
        [chunks, size] = [[], 0];
        if (status > 200 && status !== 404) giveUp();
      },
      onResponseData(_, chunk) {
        watch.refresh();
        chunks.push(chunk);
        size += chunk.length;
        if (size > LARGEST) giveUp();
      },
      onResponseEnd: () => end({ ...head, body: chunks.length === 1 ? chunks[0]! : Buffer.concat(chunks) }),
      onResponseError: () => end(null),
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
 * Gets one of many small files with two thirds of the work. Null where the common way has to be gone, which bears with more
 * servers and tells what is wrong.
 */
export function quickGet({ url, headers }: WebCall, trusted: () => SecureContext): QuickGet | null {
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
  return pool ? get(pool, pathname + search, headers, () => pools.set(origin, null)) : null;
}
