import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import type { LoginDesk } from './login.ts';
import { sendJson, takesGzip } from './requests.ts';

/** As fast as a good wireless network, and a library's texts shrink to less than half. */
const FASTEST = { level: 1 };
const SAMPLE = 16 * 1024;
const PIECE = 256 * 1024;

/**
 * Only texts are worth the work, which a part from the middle tells: in other files zeros are common, and pictures,
 * sound and most documents are compressed already.
 */
function isText(bytes: Uint8Array): boolean {
  const start = Math.max(0, (bytes.length - SAMPLE) >> 1);
  return !bytes.subarray(start, start + SAMPLE).includes(0);
}

function* piecesOf(bytes: Uint8Array): Generator<Uint8Array> {
  for (let at = 0; at < bytes.length; at += PIECE) yield bytes.subarray(at, at + PIECE);
}

export interface BytesApart {
  bytes: Uint8Array;
  /** The device that has to sign for them. Without one their name has to do, which nobody can guess. */
  onlyFor?: string;
  /** The page's end, with which nothing more of them leaves. */
  until: AbortSignal;
}

/** Sends what a page was told to fetch, from the place where it stopped before. It is kept until the page has it all. */
export async function sendBytes(
  login: Pick<LoginDesk, 'authenticate' | 'sendAuthFail'>,
  request: IncomingMessage,
  response: ServerResponse,
  found: BytesApart | undefined,
): Promise<void> {
  const who = found?.onlyFor === undefined ? undefined : login.authenticate(request, '/bytes');
  if (who && !who.ok) return login.sendAuthFail(response, who);
  const bytes = who && who.device.id !== found?.onlyFor ? undefined : found?.bytes;
  const from = Number(URL.parse(request.url ?? '', 'http://computer')?.searchParams.get('from'));
  if (!bytes || !(from >= 0 && from <= bytes.length)) return sendJson(response, 404, {});
  const rest = bytes.subarray(from);
  const stop = () => void response.destroy();
  found?.until.addEventListener('abort', stop);
  response.on('close', () => found?.until.removeEventListener('abort', stop));
  const headers = {
    'content-type': 'application/octet-stream',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    // The length of the content differs once it is compressed.
    'x-bytes': rest.length,
  };
  if (!takesGzip(request) || !isText(rest))
    return void response.writeHead(200, { ...headers, 'content-length': rest.length }).end(rest);
  response.writeHead(200, { ...headers, 'content-encoding': 'gzip' });
  await pipeline(Readable.from(piecesOf(rest)), createGzip(FASTEST), response).catch(() => response.destroy());
}
