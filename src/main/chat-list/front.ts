import { open, readFile } from 'node:fs/promises';
import { setImmediate } from 'node:timers/promises';
import type { ChatFront } from '@lumivane/core/channels';
import { versionOf } from '../regular-files/index.ts';
import { recordsOf } from './records.ts';

const LARGE = 2 ** 20;
const PIECE = 2 ** 15;
const SLICE_MS = 8;
export const TRANSCRIPT = '],"transcript":[';

/** The messages in pieces of a moderate size, each a part of the list. */
function messagePieces(json: Buffer) {
  const records = [...recordsOf(json, 'messages')];
  const pieces: Uint8Array[] = [];
  let from = records[0]?.[0] ?? 0;
  for (const [index, [, end]] of records.entries()) {
    const next = records[index + 1];
    if (next && end - from < PIECE) continue;
    pieces.push(json.subarray(from, end));
    from = next?.[0] ?? end;
  }
  return { pieces, start: records[0]?.[0] };
}

/**
 * A large chat file without the transcript that ends it. Null for a small one and for one of another layout. Throws
 * where the cut falls within a message.
 */
export async function readChatFront(path: string): Promise<ChatFront | null> {
  await using file = await open(path);
  const info = await file.stat({ bigint: true });
  const size = Number(info.size);
  if (size < LARGE) return null;
  // Memory that is never written to costs nothing.
  const bytes = Buffer.allocUnsafeSlow(size);
  let [length, at] = [0, -1];
  while (at < 0) {
    const { bytesRead } = await file.read(bytes, length, Math.min(LARGE, size - length), length);
    if (bytesRead === 0) return null;
    at = bytes.subarray(0, length + bytesRead).indexOf(TRANSCRIPT, Math.max(0, length - TRANSCRIPT.length));
    length += bytesRead;
  }
  const { buffer: end, bytesRead } = await file.read(Buffer.alloc(3), 0, 3, size - 3);
  if (!/\]\}\n?$/.test(end.toString('latin1', 0, bytesRead))) return null;
  bytes.write('}', at + 1);
  const { pieces, start } = messagePieces(bytes.subarray(0, at + 2));
  return start ? { fields: `${bytes.toString('utf8', 0, start)}]}`, messages: pieces, version: versionOf(info) } : null;
}

/** A chat file's transcript. A long one is parsed in slices, between which the application answers others. */
export async function readChatTranscript(file: string): Promise<unknown[]> {
  const json = await readFile(file);
  const transcript: unknown[] = [];
  let sliceEnd = performance.now() + SLICE_MS;
  for (const [start, end] of recordsOf(json, 'transcript')) {
    transcript.push(JSON.parse(json.toString('utf8', start, end)));
    if (performance.now() < sliceEnd) continue;
    await setImmediate();
    sliceEnd = performance.now() + SLICE_MS;
  }
  return transcript;
}
