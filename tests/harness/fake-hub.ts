import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { currentScope } from './scope.ts';

/** How the next answer with a file's bytes goes wrong. Counts are of that answer's bytes. */
export interface Mishap {
  /** Waits for a request of this file. */
  path?: string;
  cutAfter?: number;
  stallAfter?: number;
  status?: number;
  ignores?: 'range' | 'if-range';
  /** Seconds for which the caller is told to stay away. */
  retryAfter?: number;
  /** One byte of the content is another. */
  flips?: boolean;
}

/** A model hub on loopback. `repos` holds contents by repository and path, and may be changed at any time. */
export async function startFakeHub(repos: Record<string, Record<string, Buffer>>) {
  const mishaps: Mishap[] = [];
  /** The Range header of every request for a file. */
  const ranges: (string | undefined)[] = [];

  function sendFile(name: string, content: Buffer, { headers }: IncomingMessage, answer: ServerResponse): void {
    const next = mishaps.findIndex(({ path = name }) => path === name);
    const mishap = next < 0 ? undefined : mishaps.splice(next, 1)[0];
    const { cutAfter, stallAfter, status, ignores, retryAfter, flips } = mishap ?? {};
    ranges.push(headers.range);
    if (status)
      return void answer
        .writeHead(status, retryAfter === undefined ? undefined : { 'retry-after': String(retryAfter) })
        .end();
    const etag = `"${createHash('sha1').update(content).digest('hex')}"`;
    const current = ignores === 'if-range' || (headers['if-range'] ?? etag) === etag;
    const start = current && ignores !== 'range' ? Number(/\d+/.exec(headers.range ?? '0')) : 0;
    const rest = flips ? Buffer.from(content.subarray(start)) : content.subarray(start);
    if (flips) rest[0] ^= 1;
    answer.writeHead(start ? 206 : 200, {
      etag,
      'content-length': rest.length,
      ...(start && { 'content-range': `bytes ${start}-${content.length - 1}/${content.length}` }),
    });
    const sent = cutAfter ?? stallAfter;
    if (sent === undefined) answer.end(rest);
    else answer.write(rest.subarray(0, sent), () => cutAfter && setTimeout(() => answer.destroy(), 500));
  }

  function describe(path: string, search: string): unknown {
    const [, id, tree] = /^\/api\/models(?:\/([^/]+\/[^/]+)(\/tree)?)?/.exec(path) ?? [];
    if (!id) return Object.keys(repos).flatMap((id) => (id.includes(search) ? { id, downloads: 1200, likes: 7 } : []));
    if (!tree) return { id, cardData: { license: 'mit' } };
    return Object.entries(repos[id] ?? {}).map(([path, { length }]) => ({ type: 'file', path, size: length }));
  }

  const server = createServer((request, answer) => {
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://hub');
    const [id = '', path = ''] = decodeURIComponent(pathname.slice(1)).split(/\/resolve\/[^/]+\//);
    const content = repos[id]?.[path];
    if (content) sendFile(path, content, request, answer);
    else if (!pathname.startsWith('/api/')) answer.writeHead(404).end();
    else answer.end(JSON.stringify(describe(pathname, searchParams.get('search') ?? '')));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  currentScope().resources.defer(() => server.close().closeAllConnections());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, mishaps, ranges };
}

/**
 * A script in place of an inference server. In the home folder it notes each start in `engine-starts`, and is not
 * healthy while `engine-slow` exists. Everything else goes on to the fake model at `upstream`, or is answered empty.
 */
export const fakeEngine = (upstream = '') => `#!/usr/bin/env node
const { appendFileSync, existsSync } = require('node:fs');
const http = require('node:http');
const args = process.argv.slice(2);
appendFileSync(process.env.HOME + '/engine-starts', [process.pid, ...args].join(' ') + '\\n');
http.createServer((request, answer) => {
  const { url, method, headers } = request;
  if (url === '/health') return answer.writeHead(existsSync(process.env.HOME + '/engine-slow') ? 503 : 200).end();
  if (headers.authorization !== 'Bearer ' + process.env.LLAMA_API_KEY) return answer.writeHead(401).end('No key');
  if (!'${upstream}') return answer.end();
  const pass = (reply) => reply.pipe(answer.writeHead(reply.statusCode, reply.headers));
  request.pipe(http.request(new URL(url, '${upstream}'), { method, headers }, pass));
}).listen(args[args.indexOf('--port') + 1], '127.0.0.1');
`;

export function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/** Keeps the engines of tests that run side by side from racing for one port. */
export const ownPorts = 20_000 + Math.floor(Math.random() * 12_000);
