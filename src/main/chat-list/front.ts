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
