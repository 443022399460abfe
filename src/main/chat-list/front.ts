import { open, readFile } from 'node:fs/promises';

const LARGE = 2 ** 20;
const TRANSCRIPT = '],"transcript":[';

/**
 * A large chat file without the transcript that ends it. Null for a small one and for one of another layout; where the
 * cut falls within a message, the result is no JSON.
 */
export async function readChatFront(path: string): Promise<Uint8Array | null> {
  await using file = await open(path);
  const { size } = await file.stat();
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
  return bytes.subarray(0, at + 2);
}

/** A chat file's transcript. The messages before it, as large again, are parsed only in a file of another layout. */
export async function readChatTranscript(file: string): Promise<unknown[]> {
  const bytes = await readFile(file);
  const at = bytes.indexOf(TRANSCRIPT);
  if (at >= 0) {
    bytes.write('{', at + 1);
    try {
      return JSON.parse(bytes.toString('utf8', at + 1)).transcript;
    } catch {
      bytes.write(',', at + 1);
    }
  }
  return JSON.parse(bytes.toString()).transcript;
}
