/*
 * Answers a request for the vector of some search words, or only starts the warming of what
 * computes it. The body is read under a limit, and a signed request's declared hash is compared
 * with it, before anything is parsed, so a refused body reaches neither `warm` nor `vectorOf`.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { BODY_SHA_HEADER, sha256Hex } from '@lumivane/core/remote';
import { readBody, sendJson, TooLarge } from './requests.ts';

export interface QueryVectors {
  warm(): Promise<void>;
  /** Null while the search by meaning is off. */
  vectorOf(query: string): Promise<{ modelKey: string; vector: Float32Array } | null>;
}

/** Turns a phone's search words into their vector, with which it searches its own copy of the index. */
export async function answerQueryVector(
  { warm, vectorOf }: QueryVectors,
  request: IncomingMessage,
  response: ServerResponse,
  signed: boolean,
): Promise<void> {
  const body = await readBody(request, 20_000).catch((error) => {
    if (error instanceof TooLarge) return null;
    throw error;
  });
  if (body === null) return sendJson(response, 413, {});
  const declared = request.headers[BODY_SHA_HEADER];
  if (signed && declared !== undefined && declared !== sha256Hex(body))
    return sendJson(response, 400, { error: 'body' });
  const asked: unknown = JSON.parse(body || '{}');
  const { warm: only, q } = isRecord(asked) ? asked : {};
  if (only === true) {
    // Not awaited: the answer leaves at once, so a later failure has to be caught here.
    warm().catch((error) => console.error('embed:', error));
    return sendJson(response, 200, {});
  }
  const found = await vectorOf(String(q ?? '').slice(0, 2000));
  if (!found) return sendJson(response, 409, { error: tx('电脑上没打开语义搜索') });
  // The array may be a view into a larger buffer, so only its own stretch is encoded: 3 floats are
  // 12 bytes, or 16 characters.
  const { buffer, byteOffset, byteLength } = found.vector;
  const v = Buffer.from(buffer, byteOffset, byteLength).toString('base64');
  sendJson(response, 200, { modelKey: found.modelKey, v });
}
