import { open, readFile } from 'node:fs/promises';
import { setImmediate } from 'node:timers/promises';
import { versionOf } from '../regular-files/index.ts';
import { recordsOf } from './records.ts';

const LARGE = 2 ** 20;
const SLICE_MS = 8;
export const TRANSCRIPT = '],"transcript":[';

/**
 * A large chat file without the transcript that ends it, with the place of each message. Null for a small one and for one
 * of another layout. Throws where the cut falls within a message.
 */
export async function readFront(path: string) {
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
  const json = bytes.subarray(0, at + 2);
  const places = [...recordsOf(json, 'messages')];
  const start = places[0]?.[0];
  return start ? { fields: `${json.toString('utf8', 0, start)}]}`, json, places, version: versionOf(info) } : null;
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
