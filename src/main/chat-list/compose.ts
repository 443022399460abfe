import { open } from 'node:fs/promises';
import type { ChatToSave } from '@lumivane/core/channels';
import { versionOf } from '../regular-files/index.ts';
import { readChatTranscript } from './front.ts';
import { recordsOf } from './records.ts';

/** The first `count` messages as they stand in the file; null where it is of another version or has fewer. */
async function keptMessages(path: string, { version, count }: NonNullable<ChatToSave['kept']>): Promise<Buffer | null> {
  await using file = await open(path);
  if (versionOf(await file.stat({ bigint: true })) !== version) return null;
  const json = await file.readFile();
  const messages = [...recordsOf(json, 'messages').take(count)];
  return messages.length === count ? json.subarray(messages[0]![0], messages.at(-1)![1]) : null;
}

async function storedHistory(file: string): Promise<Uint8Array[] | null> {
  const history = await readChatTranscript(file).catch((error) => {
    if (error.code !== 'ENOENT') throw error;
  });
  return history?.length ? [Buffer.from(JSON.stringify(history))] : null;
}

/**
 * The new content of a chat file. Without a `history` the one in the file stays. Null where the file is not of the version
 * that the chat goes on from.
 */
export async function composeChatFile(
  file: string,
  { fields, kept, messages }: ChatToSave,
  history?: Uint8Array[] | null,
): Promise<Uint8Array[] | null> {
  const before = kept ? await keptMessages(file, kept).catch(() => null) : undefined;
  if (before === null) return null;
  const transcript = history === undefined ? await storedHistory(file) : history;
  const others = messages.subarray(1);
  return [
    Buffer.from(`${fields.slice(0, -1)},"messages":[`),
    ...(before ? [before, Buffer.from(others.length > 1 ? ',' : '')] : []),
    others,
    ...(transcript ? [Buffer.from(',"transcript":'), ...transcript] : []),
    Buffer.from('}\n'),
  ];
}
