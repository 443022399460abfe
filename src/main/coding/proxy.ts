/*
 * Passes HTTP requests and upgraded connections on to the editor's server at a local port.
 * `editorProxy` sorts requests by path: the guest path and its script are answered here, the rest
 * goes through `forward`. That leaves most answers as they are, but gives HTML pages the guest
 * script and a cookie with the desktop editor's language.
 */
import { type IncomingMessage, request as requestFrom, type ServerResponse } from 'node:http';
import { connect } from 'node:net';
import { json, text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { origins, type serveEditor } from '@lumivane/runtime';
import { GUEST_PATH, guestKeys, guestScript, hostOf, takeFromGuest } from './guest.ts';
import { desktopLocale } from './installed.ts';

const LOCALE_COOKIE = 'vscode.nls.locale';
const TEN_YEARS = 10 * 365 * 24 * 3600;
const SCRIPT_PATH = `${GUEST_PATH}.js`;

/**
 * A secret for which `hostOf` finds nothing gets 403 with no body, and what was posted is then not
 * read.
 */
async function answerGuest(request: IncomingMessage, response: ServerResponse, secret: string | null) {
  const host = hostOf(secret);
  if (host && request.method === 'POST') await takeFromGuest(host, (await json(request)) as object);
  response.writeHead(host ? 200 : 403, { 'Cache-Control': 'no-store' }).end(host && JSON.stringify(guestKeys()));
}

async function forward(port: number, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { method, url: path } = request;
  const headers = { ...request.headers };
  const isPage = headers.accept?.includes('text/html');
  // By itself the editor follows the system's language, not that of its desktop version.
  const locale = isPage && `${LOCALE_COOKIE}=${desktopLocale()}`;
  if (isPage) {
    // Leaves out an older language cookie, so that the server is sent just one value.
    const others = (headers.cookie?.split(/;\s*/) ?? []).filter((cookie) => !cookie.startsWith(`${LOCALE_COOKIE}=`));
    // A compressed page could not be searched for its head tag below.
    Object.assign(headers, { cookie: [...others, locale].join('; '), 'accept-encoding': 'identity' });
  }
  const answer = await new Promise<IncomingMessage>((resolve, reject) => {
    const onward = requestFrom({ host: '127.0.0.1', port, method, path, headers }, resolve).on('error', reject);
    request.pipe(onward);
    // When the browser leaves before the answer is complete, the onward request ends too.
    response.on('close', () => response.writableFinished || onward.destroy());
  });
  const { statusCode = 502, headers: given } = answer;
  if (!isPage || !given['content-type']?.startsWith('text/html')) {
    return pipeline(answer, response.writeHead(statusCode, given));
  }
  // `$&` puts the matched tag back, so the script comes first within the head; `\b` keeps
  // `<header>` from matching.
  const page = (await text(answer)).replace(/<head\b[^>]*>/i, `$&<script src="${SCRIPT_PATH}"></script>`);
  // The page has grown, so the old length is wrong, and Node frames the new body itself.
  const { 'content-length': _length, 'transfer-encoding': _encoding, 'set-cookie': cookies = [], ...kept } = given;
  response.writeHead(statusCode, { ...kept, 'set-cookie': [...cookies, `${locale}; Path=/; Max-Age=${TEN_YEARS}`] });
  response.end(page);
}

/**
 * Shows the editor's server under the application's own site: in a frame of another site it would lose its cookies. The
 * proxy never adds the token, so it opens nothing that the server's own port does not.
 */
export const editorProxy = (port: number): Parameters<typeof serveEditor>[0] => ({
  async answer(request, response) {
    try {
      const { pathname, searchParams } = new URL(request.url ?? '/', origins.editor);
      if (pathname === GUEST_PATH) await answerGuest(request, response, searchParams.get('host'));
      else if (pathname !== SCRIPT_PATH) await forward(port, request, response);
      else
        response.writeHead(200, { 'Content-Type': 'text/javascript', 'Cache-Control': 'no-store' }).end(guestScript());
    } catch {
      // Once the headers are out the status cannot change, so a broken connection has to tell of
      // the failure.
      if (response.headersSent) response.destroy();
      else response.writeHead(502).end();
    }
  },
  upgrade(request, stream, head) {
    const lines = Object.entries(request.headers).map(([name, value]) => `${name}: ${value}\r\n`);
    const onward = connect({ host: '127.0.0.1', port, noDelay: true });
    // Node has already read the request's head, so it is written out anew, followed by the bytes
    // that came right after it.
    onward.write(`GET ${request.url} HTTP/1.1\r\n${lines.join('')}\r\n`);
    onward.write(head);
    pipeline(stream, onward).catch(() => stream.destroy());
    pipeline(onward, stream).catch(() => onward.destroy());
  },
});
