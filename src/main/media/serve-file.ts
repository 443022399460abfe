import { Readable } from 'node:stream';
import type { SchemeRequest, SchemeResponse } from '@lumivane/runtime';
import { openRegular } from '../regular-files/index.ts';

/** The bytes that a `Range` header asks for, both ends included; null when the file has none of them. */
function byteRange(header: string, size: number): { start: number; end: number } | null {
  const [, from = '', to = ''] = /bytes=(\d*)-(\d*)/.exec(header) ?? [];
  const start = from === '' ? Math.max(0, size - Number(to)) : Number(from);
  const end = Math.min(from !== '' && to !== '' ? Number(to) : size - 1, size - 1);
  return start > end || start >= size ? null : { start, end };
}

const PIECE = 1024 * 1024;

/** Opens the file for each piece anew. Another file that has come into its place ends the answer. */
async function* piecesOf(path: string, { start, end, size }: Record<'start' | 'end' | 'size', number>) {
  for (let at = start; at <= end; ) {
    const now = await openRegular(path);
    const piece = Buffer.allocUnsafe(Math.min(PIECE, end - at + 1));
    const { bytesRead } = await now.file.read(piece, 0, piece.length, at).finally(() => now.file.close());
    if (now.size !== size || bytesRead === 0) throw new Error(`The file has changed: ${path}`);
    at += bytesRead;
    yield piece.subarray(0, bytesRead);
  }
}

/**
 * Answers with a file as a stream, whole or the range that was asked for, so that seeking in a long video reads
 * little. Throws when there is no such file.
 */
export async function serveFile(
  path: string,
  request: Pick<SchemeRequest, 'headers'>,
  headers: Record<string, string>,
  // A player that pauses leaves its answer unread, and Windows renames no folder in which a file is open.
  holdsFolder = process.platform === 'win32',
): Promise<SchemeResponse> {
  const { file, size } = await openRegular(path);
  try {
    const asked = request.headers.range ?? '';
    const partial = /bytes=\d*-\d*/.test(asked);
    const range = partial ? byteRange(asked, size) : { start: 0, end: size - 1 };
    if (!range) {
      await file.close();
      return { status: 416, headers: { 'Content-Range': `bytes */${size}` } };
    }
    const { start, end } = range;
    const answer = {
      status: partial ? 206 : 200,
      headers: {
        'Access-Control-Allow-Origin': '*',
        ...headers,
        'Content-Length': String(end - start + 1),
        'Accept-Ranges': 'bytes',
        ...(partial && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
      },
    };
    if (size > 0 && !holdsFolder) return { ...answer, body: file.createReadStream({ start, end }) };
    await file.close();
    if (size > 0)
      return { ...answer, body: Readable.from(piecesOf(path, { start, end, size }), { objectMode: false }) };
    return answer;
  } catch (error) {
    await file.close().catch(() => {});
    throw error;
  }
}
