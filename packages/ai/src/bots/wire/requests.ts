import type { RpcErrorCode } from '@lumivane/core/bots';
import { isRecord } from '@lumivane/core/formats';
import type { Line } from './line.ts';
import { isRepeatable, randomId, type WireRequest } from './protocol.ts';

/** So long a request waits for a line to come back. */
const PATIENCE_MS = 30_000;

export interface PendingRequest {
  frame: WireRequest;
  /** The client's own, which it makes anew after each break. */
  own: boolean;
  sent: boolean;
  at: number;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

export const failure = (code: RpcErrorCode, message = '') => new Error(`${code}: ${message}`);

const mayHaveHappened = ({ sent, frame }: PendingRequest) => sent && !isRepeatable(frame.m);

/** What was asked of the host and has no answer yet. `fault` says why there is no line. */
export function createRequests(line: Pick<Line, 'send' | 'isReady' | 'lostAt'>, fault: () => string) {
  const pending = new Map<string, PendingRequest>();
  const prefix = randomId();
  let count = 0;
  let patienceTimer: ReturnType<typeof setTimeout> | undefined;

  function fail(request: PendingRequest, error: Error): void {
    pending.delete(request.frame.id);
    request.reject(error);
  }

  function failAll(errorOf: (request: PendingRequest) => Error | undefined): void {
    for (const request of [...pending.values()]) {
      const error = errorOf(request);
      if (error) fail(request, error);
    }
  }

  /** Gives up what has waited for too long without a line. */
  function losePatience(): void {
    clearTimeout(patienceTimer);
    if (line.isReady() || pending.size === 0) return;
    const limit = Date.now() - PATIENCE_MS;
    failAll((request) => {
      if (Math.max(request.at, line.lostAt()) > limit) return undefined;
      return mayHaveHappened(request) ? failure('unsure') : failure('offline', fault());
    });
    patienceTimer = setTimeout(losePatience, 1000);
  }

  function deliver(request: PendingRequest): void {
    request.sent = true;
    line.send(request.frame);
  }

  return {
    ask(method: string, params: unknown, own = false): Promise<unknown> {
      const { promise, resolve, reject } = Promise.withResolvers<unknown>();
      const id = `${prefix}-${++count}`;
      const frame = { id, m: method, ...(params !== undefined && { p: params }) };
      const request: PendingRequest = { frame, own, sent: false, at: Date.now(), resolve, reject };
      pending.set(id, request);
      if (line.isReady()) deliver(request);
      else losePatience();
      return promise;
    },
    answer(id: string, answer: unknown): void {
      const request = pending.get(id);
      if (!request || !isRecord(answer)) return;
      pending.delete(id);
      const { ok, result, error } = answer;
      if (ok === true) return void request.resolve(result);
      const { code, message } = isRecord(error) ? error : {};
      request.reject(new Error(`${code ?? 'internal'}: ${message ?? ''}`));
    },
    /** What is to be sent again to a host, which may have forgotten what it has answered. */
    unanswered(remembers: boolean): PendingRequest[] {
      failAll((request) => (!remembers && mayHaveHappened(request) ? failure('unsure') : undefined));
      return [...pending.values()];
    },
    deliver,
    /** The line has broken: the client asks its own anew on the next one. */
    dropOwn: () => failAll(({ own }) => (own ? failure('offline') : undefined)),
    losePatience,
    revoke: () => failAll(() => failure('revoked')),
    close(): void {
      clearTimeout(patienceTimer);
      failAll((request) => (mayHaveHappened(request) ? failure('unsure') : failure('offline', 'closed')));
    },
  };
}

export type Requests = ReturnType<typeof createRequests>;
