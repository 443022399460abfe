import { randomBytes } from 'node:crypto';
import type { AddressInfo, Server } from 'node:net';
import { unescape as decodeLoosely } from 'node:querystring';
import { acceptSocket, hasLine } from '../messages/index.ts';
import { editorSite } from './editor.ts';
import { http } from './http.ts';
import { installationPart, isIcon } from './installation.ts';
import { isOwnRequest, isOwnSocket } from './key.ts';
import { origins } from './origins.ts';
import type { Pages } from './pages.ts';
import { answerScheme, isSchemeHost } from './schemes.ts';

const tickets = new Map<string, { address: string; ready: Promise<unknown> }>();
const ticketPath = '/.open/';
/** Where a page opens its connection; its token follows. */
export const socketPath = '/.page/';

/** An empty page, for a window that the runtime fills itself. */
const blankPath = '/.blank';
export const blankAddress: string = `${origins.app}${blankPath}`;

/** For a window whose browser has lost the cookie. */
const askAgain = '<!doctype html><title>Lumivane</title><meta http-equiv="refresh" content="1">';

const widgetHostHeaders = new Map([
  // Framed without its sandbox attribute, the page would otherwise run as the application.
  ['Content-Security-Policy', 'sandbox allow-scripts'],
  // No content policy stops peer connections, preconnects or the connection of a refused navigation.
  ['Connection-Allowlist', '(); webrtc=block'],
]);

let port = 0;

const editorAt = (host?: string) => (`http://${host}` === origins.editor ? editorSite() : undefined);

export const serverPort = (): number => port;

/** An address that leads to `address` once, as soon as all is ready for it, and by which the new window is recognised. */
export function ticketFor(address: string, ready: Promise<unknown>): string {
  const ticket = `${ticketPath}${randomBytes(12).toString('hex')}`;
  tickets.set(ticket, { address, ready });
  return `${origins.app}${ticket}`;
}

/**
 * Any program on this computer and any web page can reach a loopback port. So everything here asks for a secret
 * that only the application's own browser has: a cookie for pages and messages, a part of the address for files.
 * `giveKey` is called when that browser has lost the cookie. `door` listens already, and from now on somebody answers.
 */
export async function startServer(door: Server, pages: Pages, giveKey: () => void): Promise<void> {
  const server = http.createServer(async (request, response) => {
    const editor = editorAt(request.headers.host);
    if (editor) return editor.answer(request, response);
    if (isSchemeHost(request.headers.host)) return answerScheme(request, response);
    const path = request.url ?? '/';
    const goal = tickets.get(path);
    // A window may come before it has the cookie, and needs it only where this leads.
    if (goal) {
      tickets.delete(path);
      await goal.ready;
      return void response.writeHead(302, { Location: goal.address, 'Cache-Control': 'no-store' }).end();
    }
    const isApp = `http://${request.headers.host}` === origins.app;
    const [type, text] = (isApp && installationPart(path)) || [];
    if (text) return void response.writeHead(200, { 'Content-Type': type }).end(text);
    if (!isOwnRequest(request.headers) && !(isApp && isIcon(path))) {
      response.writeHead(403, { 'Content-Type': 'text/html' });
      if (request.headers['sec-fetch-dest'] !== 'document') return void response.end();
      giveKey();
      return void response.end(askAgain);
    }
    if (path === blankPath) {
      return void response
        .writeHead(200, { 'Content-Type': 'text/html' })
        .end('<!doctype html><title>Lumivane</title>');
    }
    // A widget could carry data out of its frame in a query.
    if (path.startsWith('/widget-host.html?')) return void response.writeHead(403).end();
    if (/widget-host\.html/i.test(decodeLoosely(path))) response.setHeaders(widgetHostHeaders);
    await pages.answer(request, response);
  });
  server.on('upgrade', (request, stream, head) => {
    stream.on('error', () => stream.destroy());
    const path = request.url ?? '';
    const editor = editorAt(request.headers.host);
    if (editor) return editor.upgrade(request, stream, head);
    const address = path.startsWith(socketPath) ? path.slice(socketPath.length) : undefined;
    if (!isOwnSocket(request.headers)) {
      // Only a page of ours knows such an address. It tries again in a moment.
      if (address && hasLine(address)) giveKey();
      return stream.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    }
    if (address === undefined) return pages.upgrade(request, stream, head);
    if (!acceptSocket(address, request, stream, head)) stream.end('HTTP/1.1 403 Forbidden\r\n\r\n');
  });
  server.keepAliveTimeout = 60_000;
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(door, resolve);
  });
  port = (server.address() as AddressInfo).port;
}
