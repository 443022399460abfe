import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { headOf } from '@lumivane/ai/bots/lines';
import type { RunFile, RunHead } from '@lumivane/ai/bots/ports';
import type { Message } from '@lumivane/ai/messages';
import { parseJson } from '@lumivane/core/formats';
import { versionAt } from '../../regular-files/index.ts';
import { readJson } from './files.ts';

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

/** The run's own record mostly fits into the first of these, and how its conversation ends into the second. */
const START = 16 * 1024;
const END = 1024;
const buffer = Buffer.alloc(START);

const CONVERSATION = ',"checkpoint":{';
/** How a file ends in which nothing comes after the conversation. */
const CONVERSATION_LAST = /"mcpUsed":\[[^\]]*\](,"pendingCallId":"[^"\\]*")?\}\}\n?$/;

/** A message of a conversation never changes, and a run at work stores all that it has before each of its acts. */
const stored = new WeakMap<Message, Buffer>();

function bytesOf(message: Message): Buffer {
  let bytes = stored.get(message);
  if (!bytes) {
    bytes = Buffer.from(`${JSON.stringify(message)},`);
    stored.set(message, bytes);
  }
  return bytes;
}

/** The file with its conversation as the last member, so that the rest can be read alone. */
export function runBytes({ checkpoint, ...head }: RunFile): Buffer {
  const start = JSON.stringify(head);
  if (!checkpoint) return Buffer.from(`${start}\n`);
  const { messages, ...rest } = checkpoint;
  const conversation = messages.map(bytesOf);
  const last = conversation.pop();
  return Buffer.concat([
    Buffer.from(`${start.slice(0, -1)},"checkpoint":{"messages":[`),
    ...conversation,
    ...(last ? [last.subarray(0, -1)] : []),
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
