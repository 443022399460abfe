import { readFile, stat } from 'node:fs/promises';

const LARGE = 2 ** 20;
const TRANSCRIPT = '],"transcript":[';

/**
 * A large chat file without the transcript that ends it. Null for a small one and for one of another layout; where the
 * cut falls within a message, the result is no JSON.
 */
export async function readChatFront(file: string): Promise<Uint8Array | null> {
  if ((await stat(file)).size < LARGE) return null;
  const bytes = await readFile(file);
  const at = bytes.indexOf(TRANSCRIPT);
  if (at < 0 || !/\]\}\n?$/.test(bytes.subarray(-3).toString())) return null;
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
