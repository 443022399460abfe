import * as fs from 'node:fs';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { ChatHead } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';

// Plain descriptors: for so small a read, a file handle costs more than the read itself.
const [open, read, close] = [promisify(fs.open), promisify(fs.read), promisify(fs.close)];

/** The second has room for a long list of changed files. */
const HEAD_SIZES = [2048, 65_536];
const OPENING = 120;
const READERS = 64;
const MESSAGES = ',"messages":[';
/** No messages, or so much of the first one's text as ends between two characters. */
const FIRST_TEXT = /^\]|^\{"role":"user","text":"((?:[^"\\]|\\u[\da-f]{4}|\\[^u]){0,120})/;
/** Holds the first message up to its last wanted character, even when all are escaped. */
const ROOM = 32 + 6 * OPENING;

function headOf(chat: Record<string, unknown>, opening: unknown): ChatHead {
  const { id, title, updated, project, pinned, archived, side, parent, engine, music, vibeMode: mode, harness } = chat;
  const begins = typeof opening === 'string' ? opening.slice(0, OPENING) : undefined;
  const { shell } = isRecord(harness) ? harness : {};
  return { id, title, updated, project, pinned, archived, side, parent, engine, mode, shell, music, opening: begins };
}

/**
 * Our own files have all short fields before the messages, and the project among them shows that this is such a file.
 * Nothing for any other, and for a beginning that is too short.
 */
function parseBeginning(text: string): ChatHead | undefined {
  const at = text.indexOf(MESSAGES);
  if (at < 0 || text.length - at < ROOM) return undefined;
  const first = FIRST_TEXT.exec(text.slice(at + MESSAGES.length));
  try {
    const chat = JSON.parse(`${text.slice(0, at)}}`);
    return first && 'project' in chat ? headOf(chat, JSON.parse(`"${first[1] ?? ''}"`)) : undefined;
  } catch {
    return undefined;
  }
}

function parseWhole(text: string): ChatHead | 'damaged' {
  try {
    const chat = JSON.parse(text);
    return Array.isArray(chat.messages) ? headOf(chat, chat.messages[0]?.text) : 'damaged';
  } catch {
    return 'damaged';
  }
}

async function readHead(file: string): Promise<ChatHead | 'damaged'> {
  const descriptor = await open(file, 'r');
  try {
    for (const size of HEAD_SIZES) {
      const { buffer, bytesRead } = await read(descriptor, Buffer.allocUnsafe(size), 0, size, 0);
      const text = buffer.toString('utf8', 0, bytesRead);
      const head = bytesRead < size ? parseWhole(text) : parseBeginning(text);
      if (head) return head;
    }
  } finally {
    await close(descriptor);
  }
  return parseWhole(await readFile(file, 'utf8'));
}

/** What lists show of each chat file, mostly without reading its messages. Null for a file that can't be read. */
export async function readChatHeads(files: string[]): Promise<(ChatHead | 'damaged' | null)[]> {
  const heads: (ChatHead | 'damaged' | null)[] = files.map(() => null);
  const pending = files.entries();
  const readPending = async () => {
    for (const [at, file] of pending) heads[at] = await readHead(file).catch(() => null);
  };
  await Promise.all(Array.from({ length: READERS }, readPending));
  return heads;
}
