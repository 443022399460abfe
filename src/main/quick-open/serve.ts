/*
 * Answers requests of the form id/file/name or id/rel/address. The id leads to an opened path,
 * `wantedFile` decides whether the rest may be had, and `serveFile` sends it with a type chosen by
 * extension. A refusal is a 403, and an error on the way a 404.
 */
import { basename } from 'node:path';
import { extOf } from '@lumivane/core/library';
import { mdImageRefs } from '@lumivane/core/text';
import type { SchemeHandler, SchemeResponse } from '@lumivane/runtime';
import { allowedAsset, imageTypes, recordingTypes, serveFile } from '../media/index.ts';
import { readRegular } from '../regular-files/index.ts';
import { textFile } from '../text-file/index.ts';
import { quickKindOf } from './kinds.ts';

const types: Record<string, string> = {
  ...imageTypes,
  ...recordingTypes,
  pdf: 'application/pdf',
  html: 'text/html; charset=utf-8',
  htm: 'text/html; charset=utf-8',
  srt: 'text/plain; charset=utf-8',
};

const always = { 'Cache-Control': 'no-store', 'Accept-Ranges': 'bytes', 'Access-Control-Allow-Origin': '*' };

/** The opened file itself, or an image that an opened note shows; null for everything else. */
async function wantedFile(path: string, part: string | undefined, rest: string[]): Promise<string | null> {
  if (part === 'file') return path;
  if (part !== 'rel' || quickKindOf(path) !== 'md') return null;
  // The note is read anew for each request, so the images follow its saved text. A note that can't
  // be read counts as empty and names none.
  const bytes = await readRegular(path).catch(() => new Uint8Array());
  return allowedAsset(path, rest.join('/'), mdImageRefs(textFile(bytes).text));
}

/** Streams opened files to their pages. `pathOf` knows the path behind an id as long as its window is open. */
export function quickFiles(pathOf: (id: string) => string | null): SchemeHandler {
  const answer: SchemeHandler = async (request): Promise<SchemeResponse> => {
    // Splitting comes before decoding, so an escaped slash adds no part. A malformed escape throws
    // and ends as a 404.
    const parts = new URL(request.url).pathname.split('/').filter(Boolean).map(decodeURIComponent);
    const [id = '', part, ...rest] = parts;
    const path = pathOf(id);
    const wanted = path && (await wantedFile(path, part, rest));
    if (!wanted) return { status: 403 };
    const type = types[extOf(basename(wanted))] ?? 'application/octet-stream';
    return serveFile(wanted, request, { 'Content-Type': type });
  };
  return async (request) => {
    const { headers, ...rest } = await Promise.resolve(answer(request)).catch(() => ({ status: 404, headers: {} }));
    // `always` comes last, so its headers win over those of the answer.
    return { ...rest, headers: { ...headers, ...always } };
  };
}
