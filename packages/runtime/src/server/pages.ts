/*
 * Answers page requests in one of two ways, chosen once from the source: from a built folder on
 * disk, or by passing them on to a development server. For a folder, each address is first
 * resolved to a real file inside it, then answered with caching headers; HTML is kept in memory,
 * other files are streamed. For a server, requests and socket upgrades are forwarded with
 * rewritten headers, and the two connections end together.
 */
import { createReadStream } from 'node:fs';
import { readFile, realpath, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { connect } from 'node:net';
import { extname, join, sep } from 'node:path';
import type { Duplex } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { PageSource } from '../types.ts';
import { http } from './http.ts';

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.pdf': 'application/pdf',
  '.txt': 'text/plain; charset=utf-8',
};

/**
 * The ending's case doesn't matter: `A.PNG` gives `image/png`. An unlisted ending gives plain
 * bytes.
 */
export const contentType = (path: string): string => types[extname(path).toLowerCase()] ?? 'application/octet-stream';

/** Answers requests for the application's pages; who asks has been checked before. */
export interface Pages {
  answer(request: IncomingMessage, response: ServerResponse): Promise<void>;
  /** A socket that is not the runtime's own, such as a development server's. */
  upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void;
}

export const openPages = (source: PageSource): Pages =>
  'folder' in source ? builtPages(source.folder) : developedPages(new URL(source.server));

function builtPages(folder: string): Pages {
  // An update may replace files under the running application, whose windows must all be of one version.
  const documents = new Map<string, PageFile & { content: Buffer }>();
  // The first answer fixes content, size and change time together. Later calls ignore the fresh
  // `file`, so length and ETag keep matching the kept bytes even if the file on disk has changed.
  async function documentOf(file: PageFile) {
    const document = documents.get(file.path) ?? { ...file, content: await readFile(file.path) };
    documents.set(file.path, document);
    return document;
  }
  return {
    async answer(request, response) {
      const found = await fileIn(folder, request.url ?? '/');
      if (!found) return void response.writeHead(404).end();
      const document = found.path.endsWith('.html') ? await documentOf(found) : undefined;
      const file = document ?? found;
      const type = contentType(file.path);
      // An asset's name holds a hash of its content, and only cached scripts keep their compiled form.
      const lasting = /^\/assets\/.*-[\w-]{8,}\.\w+$/.test(request.url ?? '');
      // A file of 120 bytes changed at 1700 gets `"120-1700"`. The quotes belong to the ETag
      // syntax, and the browser sends them back in `if-none-match`.
      const version = `"${file.size}-${file.changed}"`;
      const headers = {
        'Content-Type': type,
        'Cache-Control': lasting ? 'max-age=31536000, immutable' : 'no-cache',
        ETag: version,
        'X-Content-Type-Options': 'nosniff',
      };
      if (request.headers['if-none-match'] === version) return void response.writeHead(304, headers).end();
      response.writeHead(200, { ...headers, 'Content-Length': file.size });
      if (request.method === 'HEAD') return void response.end();
      if (document) return void response.end(document.content);
      // The status has already gone out, so a failed read can only be shown by cutting the
      // connection.
      await pipeline(createReadStream(file.path), response).catch(() => response.destroy());
    },
    upgrade: (_request, stream) => stream.destroy(),
  };
}

interface PageFile {
  path: string;
  size: number;
  changed: number;
}

async function fileIn(folder: string, address: string): Promise<PageFile | null> {
  try {
    const { pathname } = new URL(address, 'http://x');
    const root = await realpath(folder);
    // Resolves links and `..` before the check below, which compares two real paths. A missing
    // file or a malformed escape throws and ends as null, hence as a 404.
    const path = await realpath(join(root, decodeURIComponent(pathname === '/' ? '/index.html' : pathname)));
    const info = await stat(path);
    // The separator matters: with root `/a/app`, the path `/a/app-old/x` would otherwise pass as
    // inside.
    if (path.startsWith(root + sep) && info.isFile()) return { path, size: info.size, changed: info.mtimeMs };
  } catch {}
  return null;
}

function developedPages(server: URL): Pages {
  const headersFor = (request: IncomingMessage) => {
    // Cookies stay here, the application's key among them. Host and origin become the server's
    // own, but an origin is added only where the request had one.
    const { cookie: _, ...headers } = request.headers;
    return { ...headers, host: server.host, ...(headers.origin && { origin: server.origin }) };
  };
  return {
    answer(request, response) {
      return new Promise((resolve) => {
        // `close` follows a finished answer as well as a broken one, so this promise settles
        // either way and never rejects.
        response.on('close', resolve);
        const onward = http.request(
          new URL(request.url ?? '/', server),
          { method: request.method, headers: headersFor(request) },
          (answer) => {
            response.writeHead(answer.statusCode ?? 502, answer.headers);
            pipeline(answer, response).catch(() => response.destroy());
          },
        );
        onward.on('error', (error) => {
          // Once the head is sent, a 502 can't replace it.
          if (response.headersSent) return response.destroy();
          response.writeHead(502, { 'Content-Type': 'text/plain; charset=utf-8' });
          response.end(`The development server at ${server.origin} does not answer: ${error.message}`);
        });
        pipeline(request, onward).catch(() => onward.destroy());
      });
    },
    upgrade(request, stream, head) {
      // `port` is empty when the address uses the scheme's default, which makes `Number` give 0
      // and so 80.
      const onward = connect(Number(server.port) || 80, server.hostname, () => {
        const headers = Object.entries(headersFor(request)).map(([name, value]) => `${name}: ${value}`);
        // Node has already consumed the handshake, so it is written anew. `head` holds bytes that
        // arrived behind it and must go before anything piped.
        onward.write(`GET ${request.url} HTTP/1.1\r\n${headers.join('\r\n')}\r\n\r\n`);
        onward.write(head);
        stream.pipe(onward).pipe(stream);
      });
      // Either side's end or error closes both, so no half-open connection remains. Repeated calls
      // do no harm.
      const end = () => {
        onward.destroy();
        stream.destroy();
      };
      onward.on('error', end).on('close', end);
      stream.on('error', end).on('close', end);
    },
  };
}
