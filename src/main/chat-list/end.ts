import { open } from 'node:fs/promises';
import type { ChatPart } from '@lumivane/core/channels';
import { TRANSCRIPT } from './front.ts';

/** Fewer bytes of messages are read and shown at once. */
const VERY_LARGE = 2 ** 22;
const PIECE = 2 ** 20;
const HEAD = 2 ** 16;
const MOST_MESSAGES = 12;
const MESSAGES = ',"messages":[';
const NEXT_MESSAGE = ',{"role":"';

function* placesOf(text: string, json: Buffer): Generator<number> {
  for (let at = json.indexOf(text); at >= 0; at = json.indexOf(text, at + 1)) yield at;
}

/** The last messages of a very large chat file, read without those before them. Null for any other. */
export async function readChatEnd(path: string): Promise<ChatPart | null> {
  await using file = await open(path);
  if ((await file.stat()).size < VERY_LARGE) return null;
  // One piece of memory for all that is read.
  const memory = Buffer.allocUnsafe(PIECE + TRANSCRIPT.length);
  const read = async (from: number, length: number) =>
    memory.subarray(0, (await file.read(memory, 0, length, from)).bytesRead);

  const head = await read(0, HEAD);
  const fields = `${head.toString('utf8', 0, head.indexOf(MESSAGES))}${MESSAGES}]}`;
  let end = -1;
  for (let from = 0; end < 0; from += PIECE) {
    const piece = await read(from, memory.length);
    if (piece.length < TRANSCRIPT.length) return null;
    const at = piece.indexOf(TRANSCRIPT);
    if (at >= 0) end = from + at;
  }
  if (end < VERY_LARGE) return null;

  const last = await read(end - PIECE, PIECE);
  for (const at of [...placesOf(NEXT_MESSAGE, last)].slice(-MOST_MESSAGES)) {
    const messages = last.subarray(at + 1);
    try {
      JSON.parse(`[${messages}]`);
      return { fields, messages: [messages] };
    } catch {
      // It stands within a message.
    }
  }
  return null;
}
