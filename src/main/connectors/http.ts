// The requests to a server on the network, and to its authorization server.
import { extractWWWAuthenticateParams } from '@modelcontextprotocol/sdk/client/auth.js';
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js';
import { MAX_MESSAGE_BYTES } from './results.ts';

/** What a server said when it asked for a sign-in. */
export type Challenge = ReturnType<typeof extractWWWAuthenticateParams>;

/** Long enough for the new tokens to have been stored. */
const RENEWAL_KEPT_MS = 5000;
const END_OF_EVENT = /\n\r?\n/;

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

/** The library holds a body, or one event of a stream, in memory whatever its size. */
function bounded(response: Response, onFlood: () => void): Response {
  if (!response.body) return response;
  const isStream = response.headers.get('content-type')?.includes('text/event-stream');
  let bytes = 0;
  const limit = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, output) {
      bytes = isStream && END_OF_EVENT.test(Buffer.from(chunk).toString('latin1')) ? 0 : bytes + chunk.length;
      if (bytes <= MAX_MESSAGE_BYTES) return output.enqueue(chunk);
      onFlood();
      output.error(new Error('Answer too large'));
    },
  });
  return Object.defineProperty(new Response(response.body.pipeThrough(limit), response), 'url', {
    value: response.url,
  });
}

/** `onChallenge` hears of each refusal that a sign-in could cure. */
export const serverFetch =
  (onFlood = () => {}, onChallenge = (_: Challenge) => {}): FetchLike =>
  async (url, init) => {
    const request = async () => bounded(await fetch(url, init), onFlood);
    const form = init?.body;
    if (form instanceof URLSearchParams && form.has('refresh_token')) return renewOnce(`${url} ${form}`, request);
    const response = await request();
    const challenge = extractWWWAuthenticateParams(response);
    if (response.status === 401 || challenge.error === 'insufficient_scope') onChallenge(challenge);
    return response;
  };
