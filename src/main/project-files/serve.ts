import { stat } from 'node:fs/promises';
import { normalize, sep } from 'node:path';
import { type SchemeRequest, type SchemeResponse, toPageAddress } from '@lumivane/runtime';
import { serveFile } from '../media/index.ts';
import { contentTypeOf } from './content-types.ts';
import { LOOSE_POLICY, previewFileOf, strictPolicy } from './previews.ts';

type Request = Pick<SchemeRequest, 'url' | 'headers'>;

const NOT_FOUND = { status: 404 };

async function serveRegularFile(path: string, request: Pick<Request, 'headers'>, headers: Record<string, string>) {
  // Opening a named pipe would wait for a writer.
  if (!(await stat(path)).isFile()) return NOT_FOUND;
  return serveFile(path, request, { 'Cache-Control': 'no-store', ...headers });
}

/** Answers `kq-proj://f/…` for the files that `allowed` admits. */
export async function serveProjectFile(request: Request, allowed: (path: string) => boolean): Promise<SchemeResponse> {
  try {
    const names = new URL(request.url).pathname.split('/').filter(Boolean).map(decodeURIComponent);
    const path = normalize(/^[a-z]:$/i.test(names[0] ?? '') ? names.join(sep) : `/${names.join('/')}`);
    if (!allowed(path)) return { status: 403 };
    return await serveRegularFile(path, request, { 'Content-Type': contentTypeOf(path) ?? 'application/octet-stream' });
  } catch {
    return NOT_FOUND;
  }
}

/** Answers `kq-pv://token/…`, always with the whole file. */
export async function servePreview({ url }: Request): Promise<SchemeResponse> {
  const file = previewFileOf(url);
  if (!file) return NOT_FOUND;
  const headers: Record<string, string> = { 'Content-Type': file.type, 'X-Content-Type-Options': 'nosniff' };
  if (/^(text\/html|image\/svg)/.test(file.type))
    headers['Content-Security-Policy'] = file.strict ? strictPolicy(new URL(toPageAddress(url)).origin) : LOOSE_POLICY;
  // No content policy stops peer connections, preconnects or the connection of a refused navigation.
  if (file.strict) headers['Connection-Allowlist'] = '(response-origin); webrtc=block';
  // The hosts of mere links would be looked up.
  if (file.strict) headers['X-DNS-Prefetch-Control'] = 'off';
  return serveRegularFile(file.abs, { headers: {} }, headers).catch(() => NOT_FOUND);
}
