import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { headOf } from '@lumivane/ai/bots/lines';
import type { RunFile, RunHead } from '@lumivane/ai/bots/ports';
import type { Message } from '@lumivane/ai/messages';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { versionAt } from '../../regular-files/index.ts';
import { readJson } from './files.ts';

/** The run's own record mostly fits into the first of these, and how its conversation ends into the second. */
const START = 16 * 1024;
const END = 1024;
const buffer = Buffer.alloc(START);

const CONVERSATION = ',"checkpoint":{';
/** How a file ends in which nothing comes after the conversation. */
const CONVERSATION_LAST = /"mcpUsed":\[[^\]]*\](,"pendingCallId":"[^"\\]*")?\}\}\n?$/;

/** A conversation as it was stored last. Behind its `size`, the bytes have room for what will follow. */
interface Stored {
  messages: readonly Message[];
  size: number;
  bytes: Buffer;
}

/**
 * By the first message. A run at work stores all that was said before each of its acts, and no message ever changes: only
 * those that are new are written down.
 */
const stored = new WeakMap<Message, Stored>();

function conversationBytes(messages: readonly Message[]): Buffer {
  const [first] = messages;
  if (!first) return Buffer.alloc(0);
  const former = stored.get(first);
  const goesOn = former?.messages.every((message, at) => message === messages[at]);
  const known = former && goesOn ? former : { messages: [], size: 0, bytes: Buffer.alloc(0) };
  const news = messages.slice(known.messages.length).map((message) => `${JSON.stringify(message)},`);
  const added = Buffer.from(news.join(''));
  const size = known.size + added.length;
  const bytes =
    known.bytes.length < size ? Buffer.concat([known.bytes.subarray(0, known.size)], 2 * size) : known.bytes;
  added.copy(bytes, known.size);
  stored.set(first, { messages: [...messages], size, bytes });
  return bytes.subarray(0, size - 1);
}

/** The file with its conversation as the last member, so that the rest can be read alone. */
export function runBytes({ checkpoint, ...head }: RunFile): Buffer {
  const start = JSON.stringify(head);
  if (!checkpoint) return Buffer.from(`${start}\n`);
  const { messages, ...rest } = checkpoint;
  return Buffer.concat([
    Buffer.from(`${start.slice(0, -1)},"checkpoint":{"messages":[`),
    conversationBytes(messages),
    Buffer.from(`],${JSON.stringify(rest).slice(1)}}\n`),
  ]);
}

/** What stands before the conversation; undefined where it doesn't come last, or the rest is long too. */
function readStart(place: string): RunHead | undefined {
  const file = openSync(place, 'r');
  try {
    const { size } = fstatSync(file);
    const part = (from: number, length: number) => buffer.toString('utf8', 0, readSync(file, buffer, 0, length, from));
    if (!CONVERSATION_LAST.test(part(Math.max(0, size - END), END))) return undefined;
    const start = part(0, START);
    for (let at = start.indexOf(CONVERSATION); at >= 0; at = start.indexOf(CONVERSATION, at + 1)) {
      // Only members of the file itself can be cut off like this.
      const head = parseJson(`${start.slice(0, at)}}`);
      if (isRecord(head)) return { ...(head as unknown as RunFile), hasCheckpoint: true };
    }
    return undefined;
  } finally {
    closeSync(file);
  }
}

async function readHead(place: string): Promise<RunHead | undefined> {
  let head: RunHead | undefined;
  try {
    head = readStart(place);
  } catch {}
  if (head) return head;
  const file = await readJson(place);
  return isRecord(file) ? headOf(file as unknown as RunFile) : undefined;
}

/** Reads the heads of these files, each anew only when it has changed: a start has several questions about them. */
export function createRunHeads(): (places: readonly string[]) => Promise<RunHead[]> {
  let known = new Map<string, { version: string; head: RunHead | undefined }>();
  return async (places) => {
    const found: typeof known = new Map();
    for (const place of places) {
      const old = known.get(place);
      try {
        const version = versionAt(place);
        found.set(place, old?.version === version ? old : { version, head: await readHead(place) });
      } catch (error) {
        // The others go on.
        console.warn('[bot]', 'unreadable', place, String(error).slice(0, 200));
      }
    }
    known = found;
    return [...found.values()].flatMap(({ head }) => (isRecord(head?.run) ? (head as RunHead) : []));
  };
}
