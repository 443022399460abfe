// The requests to a server on the network, and to its authorization server.

import { parseJson, recordOf } from '@lumivane/core/formats';
import { extractWWWAuthenticateParams } from '@modelcontextprotocol/sdk/client/auth.js';
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js';
import { MAX_MESSAGE_BYTES } from './results.ts';

/** What a server said when it asked for a sign-in. */
export type Challenge = ReturnType<typeof extractWWWAuthenticateParams>;

/** Long enough for the new tokens to have been stored. */
const RENEWAL_KEPT_MS = 5000;
const END_OF_EVENT = /\n\r?\n/;
const EVENT_ID = /^id:/m;

const renewals = new Map<string, Promise<Response>>();

/** A refresh token may be good for one use: a second request with it is refused, and that would end the sign-in. */
async function renewOnce(id: string, request: () => Promise<Response>): Promise<Response> {
  let renewal = renewals.get(id);
  if (!renewal) {
    const forget = () => renewals.delete(id);
    renewal = request();
    renewals.set(id, renewal);
    renewal.then(({ ok }) => (ok ? setTimeout(forget, RENEWAL_KEPT_MS).unref() : forget()), forget);
  }
  return (await renewal).clone();
}

interface StreamHooks {
  onFlood(): void;
  /** An answer begins to arrive as a stream of events. What it returns hears of an end from which nobody can go on. */
  onStream?(request: unknown): () => void;
}

/** The library holds a body, or one event of a stream, in memory whatever its size. */
function bounded(response: Response, { onFlood, onStream }: StreamHooks, posted?: unknown): Response {
  if (!response.body) return response;
  const isStream = response.headers.get('content-type')?.includes('text/event-stream');
  const onEnd = isStream && typeof posted === 'string' && onStream?.(recordOf(parseJson(posted)).id);
  let bytes = 0;
  let isResumable = false;
  const limit = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, output) {
      const text = isStream ? Buffer.from(chunk).toString('latin1') : '';
      isResumable ||= EVENT_ID.test(text);
      bytes = END_OF_EVENT.test(text) ? 0 : bytes + chunk.length;
      if (bytes <= MAX_MESSAGE_BYTES) return output.enqueue(chunk);
      onFlood();
      output.error(new Error('Answer too large'));
    },
  });
  const ended = () => {
    if (onEnd && !isResumable) onEnd();
  };
  response.body.pipeTo(limit.writable).then(ended, ended);
  return Object.defineProperty(new Response(limit.readable, response), 'url', {
    value: response.url,
  });
}

/** `onChallenge` hears of each refusal that a sign-in could cure. */
export const serverFetch =
  (hooks: StreamHooks = { onFlood() {} }, onChallenge = (_: Challenge) => {}): FetchLike =>
  async (url, init) => {
    const request = async () => bounded(await fetch(url, init), hooks, init?.body);
    const form = init?.body;
    if (form instanceof URLSearchParams && form.has('refresh_token')) return renewOnce(`${url} ${form}`, request);
    const response = await request();
    const challenge = extractWWWAuthenticateParams(response);
    if (response.status === 401 || challenge.error === 'insufficient_scope') onChallenge(challenge);
    return response;
  };
