/*
 * Helpers without state that the request handlers share: they read headers and bodies, and answer
 * in JSON.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Headers } from '../guards/index.ts';

/** The headers with their repetitions, which Node's own record hides. */
export const headersOf = (request: IncomingMessage): Headers =>
  Object.fromEntries(
    Object.entries(request.headersDistinct).map(([name, values]) => [name, values?.length === 1 ? values[0] : values]),
  );

export const takesGzip = ({ headers }: IncomingMessage): boolean =>
  String(headers['accept-encoding'] ?? '')
    .split(',')
    .some((item) => {
      const [name = '', quality] = item.split(';');
      // A quality of zero refuses gzip: `gzip;q=0` gives false, while `gzip;q=0.5` and plain
      // `gzip` give true.
      return name.trim() === 'gzip' && (quality === undefined || Number(quality.replace(/^\s*q\s*=/i, '')) > 0);
    });

export function sendJson(response: ServerResponse, status: number, body: unknown, headers = {}): void {
  response
    .writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store', ...headers })
    .end(JSON.stringify(body));
}

export class TooLarge extends Error {
  constructor() {
    super('too large');
  }
}

export async function readBody(request: IncomingMessage, limit = 4096): Promise<string> {
  const decoder = new TextDecoder();
  let text = '';
  // Leaving the loop early would otherwise destroy the request, and with it the socket on which
  // the caller still answers 413.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    // A character split between two chunks is held back until its other bytes come.
    text += decoder.decode(chunk, { stream: true });
    if (text.length > limit) throw new TooLarge();
  }
  return text + decoder.decode();
}
