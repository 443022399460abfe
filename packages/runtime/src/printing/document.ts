import { createReadStream } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { contentType, origins, serveInner, toPageAddress } from '../server/index.ts';
import type { SchemeResponse } from '../types.ts';

/** Addresses of the application's own schemes inside a document, as the browser can load them. */
const withPageAddresses = (html: string): string =>
  html.replace(/\bkq-(?:media|quick|proj|pv):\/\/[^"'\s<>)]*/g, (address) => toPageAddress(address));

/** A sandbox also keeps the document from leading the page elsewhere. */
const HARMLESS = [
  'sandbox allow-same-origin',
  "default-src 'none'",
  "style-src 'unsafe-inline'",
  'font-src data:',
  `img-src data: ${origins['kq-media']}`,
].join('; ');

/** Serves an HTML file and what lies beside it, for as long as it is being printed. */
export async function serveDocument(file: string, untrusted = false): Promise<{ address: string; end(): void }> {
  const html = withPageAddresses(await readFile(file, 'utf8'));
  return serveInner(({ url }): SchemeResponse => {
    const name = decodeURIComponent(new URL(url).pathname.split('/').pop() ?? '');
    const policy: Record<string, string> = untrusted ? { 'Content-Security-Policy': HARMLESS } : {};
    if (name === '')
      return { status: 200, headers: { 'Content-Type': 'text/html; charset=utf-8', ...policy }, body: html };
    const beside = join(dirname(file), basename(name));
    return { status: 200, headers: { 'Content-Type': contentType(beside) }, body: createReadStream(beside) };
  });
}
