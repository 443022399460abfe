import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { SchemeHandler, SchemeResponse } from '../types.ts';
import { addresses, fromPageAddress, type Scheme } from './origins.ts';

const handlers = new Map<string, SchemeHandler>();

/** Answers the requests for one of the application's own schemes. */
export function serveScheme(scheme: Scheme, handler: SchemeHandler): void {
  handlers.set(scheme, handler);
}

const innerPages = new Map<string, SchemeHandler>();
const innerOrigin = 'http://inner.lumivane.localhost';

/** Serves something of the runtime's own below a fresh unguessable address until `end` is called. */
export function serveInner(handler: SchemeHandler): { address: string; end(): void } {
  const address = `${innerOrigin}/${randomBytes(24).toString('hex')}/`;
  innerPages.set(address, handler);
  return { address, end: () => innerPages.delete(address) };
}

function handlerFor(address: string): { url: string; handler?: SchemeHandler } {
  const url = fromPageAddress(address);
  if (url !== address) return { url, handler: handlers.get(url.slice(0, url.indexOf(':'))) };
  const end = address.indexOf('/', innerOrigin.length + 1) + 1;
  return { url: address, handler: innerPages.get(address.slice(0, end)) };
}

/** Whether a host belongs to a scheme or an inner page rather than to the application's pages. */
export function isSchemeHost(host: string | undefined): boolean {
  const origin = `http://${host}`;
  if (origin === innerOrigin) return true;
  return Object.values(addresses).some((prefix) => {
    const [start = '', end] = prefix.split('*');
    return end === undefined ? start.startsWith(`${origin}/`) : origin.endsWith(end);
  });
}

/** Without this run's secret in the address there is nothing to be had. */
export async function answerScheme(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { url, handler } = handlerFor(`http://${request.headers.host}${request.url}`);
  if (!handler) return void response.writeHead(403).end();
  const gone = new AbortController();
  response.on('close', () => gone.abort());
  let answer: SchemeResponse;
  try {
    answer = await handler({
      method: request.method ?? 'GET',
      url,
      headers: request.headers as Record<string, string | undefined>,
      signal: gone.signal,
    });
  } catch (error) {
    console.error(`${url}:`, error);
    return void response.writeHead(500).end();
  }
  const { status, headers, body } = answer;
  if (gone.signal.aborted) return void (body instanceof Readable && body.destroy());
  response.writeHead(status, headers);
  if (!(body instanceof Readable)) return void response.end(request.method === 'HEAD' ? undefined : body);
  if (request.method === 'HEAD') {
    body.destroy();
    return void response.end();
  }
  // A cut stream or a page that lost interest ends both sides; the page sees a failed load.
  await pipeline(body, response).catch(() => response.destroy());
}
