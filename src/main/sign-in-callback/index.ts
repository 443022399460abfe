// The loopback server to which a browser returns from a sign-in.
import { createServer, type RequestListener } from 'node:http';

export interface CallbackOptions {
  port: number;
  /** Loopback addresses. The wait goes on while one of them can be listened on. */
  hosts: string[];
  /** The only path that is served. */
  path: string;
  /** Milliseconds, and the error after them. */
  timeout: number;
  timedOut: string;
  /** The page to show. A request that gives neither `code` nor `error` leaves the wait as it is. */
  answer(address: URL): { page: string; code?: string; error?: string };
}

/** Lets the last page reach the browser. */
const LINGER = 500;

/** By port, what frees it. */
const holders = new Map<number, () => void>();

const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (char) => `&#${char.charCodeAt(0)};`);

/** A page with one centred paragraph, and a heading if it is given one. */
export function signInPage({ title, heading, text }: { title: string; heading?: string; text: string }): string {
  return `<!doctype html><meta charset="utf-8"><meta name="viewport" content="width=device-width,initial-scale=1">
<meta name="color-scheme" content="light dark"><title>${escapeHtml(title)}</title>
<body style="font:16px/1.6 system-ui,sans-serif;text-align:center;padding:20vh 24px">
${heading ? `<h2>${escapeHtml(heading)}</h2>` : ''}<p>${escapeHtml(text)}</p>`;
}

/**
 * Send the user to the service only once `listening` has resolved. Both it and `code` fail with the system's error
 * when the port can't be had.
 */
export function waitForCallback({ port, hosts, path, timeout, timedOut, answer }: CallbackOptions) {
  const { promise: code, resolve, reject } = Promise.withResolvers<string>();
  const respond: RequestListener = (request, response) => {
    const address = URL.parse(request.url ?? '', 'http://localhost');
    if (address?.pathname !== path) return void response.writeHead(404).end();
    const { page, code, error } = answer(address);
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(page);
    if (code !== undefined) resolve(code);
    else if (error !== undefined) reject(new Error(error));
  };
  const servers = hosts.map(() => createServer(respond).unref());
  function close(): void {
    for (const server of servers) server.close().closeAllConnections();
  }
  holders.get(port)?.();
  holders.set(port, close);

  const listening = Promise.any(
    servers.map(
      (server, at) => new Promise<void>((ready, fail) => server.on('error', fail).listen(port, hosts[at], ready)),
    ),
  ).catch(({ errors }: AggregateError) => {
    throw errors.find(({ code }) => code === 'EADDRINUSE') ?? errors.at(-1);
  });
  listening.catch(reject);

  const timer = setTimeout(() => reject(new Error(timedOut)), timeout).unref();
  const ended = () => {
    clearTimeout(timer);
    setTimeout(close, LINGER).unref();
  };
  code.then(ended, ended);
  return {
    listening: Promise.race([listening, code.then(() => {})]),
    code,
    cancel(reason: Error): void {
      reject(reason);
      close();
    },
  };
}
