// The HTTP side of the endpoint: Streamable HTTP without state or event stream, and closed to every web page.
import { setMaxListeners } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { rpcError } from './messages.ts';
import type { Caller } from './tokens.ts';

export const MCP_PATH = '/mcp';
/**
 * Counted in bytes, both for the length that the client declares and for what arrives.
 */
const MAX_BODY = 1024 * 1024;
const MAX_BATCH = 20;

export interface HttpPorts {
  allowedOrigins: string[];
  lookup(authorization?: string): Caller | undefined;
  answer(message: unknown, caller: Caller, closed: AbortSignal): Promise<object | undefined>;
}

interface Reply {
  status: number;
  body?: object;
  headers?: Record<string, string>;
}

const refusal = (status: number, error: string, headers?: Reply['headers']): Reply => ({
  status,
  body: { error },
  headers,
});

/** Never 401, at which a client would start an OAuth sign-in. */
const BAD_TOKEN = refusal(403, 'bad token');
/**
 * The reply can go out while the client is still sending, so the connection is closed rather than
 * reused with the rest of the body pending.
 */
const TOO_LARGE = refusal(413, 'too large', { Connection: 'close' });

/**
 * Looks at the request line and headers alone, so that a refused request costs no reading of its
 * body. The first check that fails decides the status.
 */
function refusalOf({ headers, socket, url = '', method }: IncomingMessage, ports: HttpPorts): Reply | undefined {
  const { host, origin, authorization, 'sec-fetch-site': site = 'none' } = headers;
  // An exact match: a page whose own host name was pointed at this computer still sends that name
  // and is refused, and so is `localhost`.
  if (host !== `127.0.0.1:${socket.localPort}`) return refusal(403, 'bad host');
  if (origin !== undefined && !ports.allowedOrigins.includes(origin)) return refusal(403, 'forbidden origin');
  if (site !== 'none') return refusal(403, 'forbidden site');
  if (url.split('?', 1)[0] !== MCP_PATH) return refusal(404, 'not found');
  if (method !== 'POST') return refusal(405, 'method not allowed', { Allow: 'POST' });
  if (!ports.lookup(authorization)) return BAD_TOKEN;
  // A chunked body declares no length. `Number(undefined)` is NaN, which compares as false, so
  // `bodyOf` has to count again.
  return Number(headers['content-length']) > MAX_BODY ? TOO_LARGE : undefined;
}

/** Nothing as soon as it is too large. */
const bodyOf = (request: IncomingMessage) =>
  new Promise<string | undefined>((resolve, reject) => {
    const pieces: Buffer[] = [];
    let size = 0;
    request.on('data', (piece: Buffer) => {
      size += piece.length;
      // The promise settles once: a later `end` changes nothing, and further pieces are no longer
      // kept.
      if (size > MAX_BODY) resolve(undefined);
      else pieces.push(piece);
    });
    // Joined before decoding, since a character of several bytes may be split between two pieces.
    request.on('end', () => resolve(Buffer.concat(pieces).toString()));
    request.on('error', reject);
  });

async function replyTo(request: IncomingMessage, closed: AbortSignal, ports: HttpPorts): Promise<Reply> {
  const refused = refusalOf(request, ports);
  if (refused) return refused;
  const text = await bodyOf(request);
  if (text === undefined) return TOO_LARGE;
  // It may have been revoked while the body arrived.
  const caller = ports.lookup(request.headers.authorization);
  if (!caller) return BAD_TOKEN;

  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch {
    return { status: 400, body: rpcError(null, -32700, 'Parse error') };
  }
  const messages: unknown[] = Array.isArray(parsed) ? parsed : [parsed];
  if (messages.length === 0 || messages.length > MAX_BATCH)
    return { status: 400, body: rpcError(null, -32600, 'Invalid batch') };
  // The messages run side by side, but the answers keep their order. Notifications give nothing
  // and drop out; one rejection turns the whole batch into a 500.
  const answers = (await Promise.all(messages.map((each) => ports.answer(each, caller, closed)))).filter(Boolean);
  // A batch of one request and one notification gets an array of one answer, a lone request the
  // bare object, and notifications alone an empty 202.
  return answers.length > 0 ? { status: 200, body: Array.isArray(parsed) ? answers : answers[0] } : { status: 202 };
}

function send(response: ServerResponse, { status, body, headers }: Reply): void {
  const text = body ? JSON.stringify(body) : '';
  const type = body && { 'Content-Type': 'application/json' };
  response.writeHead(status, { ...type, 'Content-Length': Buffer.byteLength(text), ...headers }).end(text);
}

export async function serve(request: IncomingMessage, response: ServerResponse, ports: HttpPorts): Promise<void> {
  const closed = new AbortController();
  // Each tool call of a batch listens on this one signal, and Node would warn beyond ten
  // listeners.
  setMaxListeners(MAX_BATCH, closed.signal);
  response.on('close', () => closed.abort());
  try {
    send(response, await replyTo(request, closed.signal, ports));
  } catch {
    if (!response.headersSent) send(response, { status: 500, body: rpcError(null, -32603, 'Internal error') });
  }
}
