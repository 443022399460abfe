/*
 * Speaks JSON-RPC over lines of text in both directions; the caller supplies `write` and passes
 * incoming lines to `feed`. `request` files a settle function under a new id, and `feed` finds it
 * again by the id of the reply, or gives a message with a method to one of the two handlers. The
 * owner must call `close` when the child ends, or requests without a timeout or signal stay
 * pending.
 */
import { parseLine } from './lines.ts';

type Params = Record<string, unknown>;

export interface Notification {
  method: string;
  params: Params;
}

export type ServerRequestHandler = (method: string, params: Params) => unknown;

export class RpcError extends Error {
  code: number;
  data: unknown;

  constructor(code: number, message: string, data?: unknown) {
    super(message);
    this.code = code;
    this.data = data;
  }
}

const METHOD_NOT_FOUND = -32601;
/**
 * Used for a thrown value without a numeric code, and for a reply's error that has none.
 */
const INTERNAL_ERROR = -32603;

/** Goes by the message, which is therefore never translated. */
export const isRpcTimeout = (error: unknown): boolean => /^[\w/]+ timed out$/.test(Object(error).message ?? '');

export type Rpc = ReturnType<typeof createRpc>;

/** A JSON-RPC peer. It answers every request of the child, whose turn would otherwise hang. */
export function createRpc(write: (line: string) => void, { jsonrpc = false } = {}) {
  const pending = new Map<unknown, (error?: Error, result?: unknown) => void>();
  let lastId = 0;
  let closed: Error | undefined;
  let onNotification: (notification: Notification) => void = () => {};
  let onServerRequest: ServerRequestHandler = (method) => {
    throw new RpcError(METHOD_NOT_FOUND, `Method not found: ${method}`);
  };

  // Serialising escapes line breaks inside strings, so a message stays on its one line.
  const send = (message: object) => write(`${JSON.stringify({ ...(jsonrpc && { jsonrpc: '2.0' }), ...message })}\n`);

  async function answer(id: unknown, method: string, params: Params): Promise<void> {
    try {
      // `undefined` would vanish from the JSON and leave a reply without a result.
      send({ id, result: (await onServerRequest(method, params)) ?? {} });
    } catch (thrown) {
      const { code, message } = Object(thrown);
      send({
        id,
        error: { code: typeof code === 'number' ? code : INTERNAL_ERROR, message: message || String(thrown) },
      });
    }
  }

  function feed(line: string): void {
    // A line that isn't a JSON object yields no fields, finds no pending request and so does
    // nothing.
    const { id, method, params: given, error, result } = parseLine(line) ?? {};
    if (typeof method === 'string' && method) {
      const params = (typeof given === 'object' && given ? given : {}) as Params;
      // Codex counts its requests from 0.
      if (id === undefined || id === null) onNotification({ method, params });
      else void answer(id, method, params);
    } else if (error === undefined || error === null) pending.get(id)?.(undefined, result);
    else {
      const { code = INTERNAL_ERROR, message = 'error', data } = Object(error);
      pending.get(id)?.(new RpcError(code, message, data));
    }
  }

  function request<Result = unknown>(
    method: string,
    params?: object,
    options: { timeout?: number; signal?: AbortSignal } = {},
  ) {
    const { timeout, signal } = options;
    return new Promise<Result>((resolve, reject) => {
      // Inside the executor a throw becomes a rejection, and nothing is sent.
      if (closed || signal?.aborted) throw closed ?? new Error('aborted');
      const id = ++lastId;
      // The message must keep the form that `isRpcTimeout` tests, as in `session/new timed out`.
      // `unref` keeps the timer from holding the process open.
      const timer = timeout ? setTimeout(() => settle(new Error(`${method} timed out`)), timeout).unref() : undefined;
      const onAbort = () => settle(new Error('aborted'));
      // Reply, timeout, abort and `close` all end here. The entry goes first, so a reply after a
      // timeout finds nothing.
      function settle(error?: Error, result?: unknown): void {
        pending.delete(id);
        clearTimeout(timer);
        signal?.removeEventListener('abort', onAbort);
        if (error) reject(error);
        else resolve(result as Result);
      }
      // Filed before sending, in case the reply comes within `write`.
      pending.set(id, settle);
      signal?.addEventListener('abort', onAbort);
      send({ id, method, params });
    });
  }

  return {
    feed,
    request,
    notify: (method: string, params?: object): void => send({ method, params }),
    onNotification(handler: typeof onNotification): void {
      onNotification = handler;
    },
    onServerRequest(handler: ServerRequestHandler): void {
      onServerRequest = handler;
    },
    /** Pending and later requests fail with this error. */
    close(error = new Error('process exited')): void {
      closed = error;
      for (const settle of pending.values()) settle(error);
    },
    pendingCount: (): number => pending.size,
  };
}
