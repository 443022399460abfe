import { createReadStream, existsSync, type Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { tx } from '@lumivane/core/i18n';
import { sendJson, takesGzip } from './requests.ts';

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
};

/** Framed without its sandbox attribute, the widget page would otherwise run as the application. */
const widgetHeaders = {
  'content-security-policy': 'sandbox allow-scripts',
  'x-content-type-options': 'nosniff',
  'connection-allowlist': '(); webrtc=block',
};

/** What a phone may fetch: its own page and what that loads, never the computer's entry page. */
const isServed = (path: string): boolean =>
  path === '/remote.html' ||
  path === '/widget-host.html' ||
  /^\/(assets|pdfjs|download)\/./.test(path) ||
  /^\/[\w.-]+\.(svg|png|ico|woff2?)$/.test(path);

const fileAt = async (path: string): Promise<Stats | null> => {
  const info = await stat(path).catch(() => null);
  return info?.isFile() ? info : null;
};

function decodedPath(pathname: string): string | null {
  try {
    const path = decodeURIComponent(pathname);
    return path === '/' || !path ? '/remote.html' : path;
  } catch {
    return null;
  }
}

/** Serves the built pages in `folder` to phones. */
export async function serveStatic(
  folder: string,
  request: IncomingMessage,
  response: ServerResponse,
  address: URL,
): Promise<void> {
  const path = decodedPath(address.pathname);
  if (!path || path.includes('\0') || !isServed(path)) return sendJson(response, 404, { error: 'not found' });
  // Past an encoded slash, `..` would lead out of the folder, or to a page without the headers that its own path gets.
  if (path.includes('..')) return sendJson(response, 403, { error: 'forbidden' });
  const file = join(folder, path);
  // A widget could carry data out of its frame in a query.
  if (path === '/widget-host.html' && address.search) return sendJson(response, 403, { error: 'forbidden' });
  const info = await fileAt(file);
  if (!info) {
    if (existsSync(join(folder, 'remote.html'))) return sendJson(response, 404, { error: 'not found' });
    return sendJson(response, 503, { error: tx('电脑上的界面文件不完整：请重新安装 Lumivane') });
  }
  const isPage = path.endsWith('.html');
  const packed = !isPage && takesGzip(request) ? await fileAt(`${file}.gz`) : null;
  const sent = packed ?? info;
  const etag = `"${sent.size}-${sent.mtimeMs}"`;
  // Only names below `assets` change with their content: the others must be asked about after an update.
  const lasting = path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache';
  const headers = {
    'content-type': types[extname(path).toLowerCase()] ?? 'application/octet-stream',
    'cache-control': isPage ? 'no-store' : lasting,
    vary: 'Accept-Encoding',
    ...(!isPage && { etag }),
    ...(path === '/widget-host.html' && widgetHeaders),
    // In another site's frame, a tap that seems to be for that site could allow a command.
    ...(path === '/remote.html' && { 'x-frame-options': 'DENY' }),
    ...(packed && { 'content-encoding': 'gzip' }),
  };
  if (!isPage && request.headers['if-none-match'] === etag) return void response.writeHead(304, headers).end();
  response.writeHead(200, { ...headers, 'content-length': sent.size });
  await pipeline(createReadStream(packed ? `${file}.gz` : file), response).catch(() => response.destroy());
}
