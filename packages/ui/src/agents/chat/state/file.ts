import { type ChatFile, type ChatMessage, parseChatFile } from '@lumivane/ai/chat';
import type { Message } from '@lumivane/ai/messages';
import { createPauses } from '../../../kit/platform/index.ts';
import { defaultPerm } from './preferences.ts';
import { chatPath, platform, splitKey } from './store.ts';

const SLICE_TIME = 8;

/** As JSON. A long list is encoded in slices, between which the page draws. */
export async function encodeList(list: readonly (ChatMessage | Message)[]): Promise<Uint8Array> {
  const encoder = new TextEncoder();
  const pause = createPauses(SLICE_TIME);
  const parts: Uint8Array[] = [];
  for (const entry of list) {
    parts.push(encoder.encode((parts.length > 0 ? ',' : '[') + JSON.stringify(entry)));
    await pause();
  }
  parts.push(encoder.encode(parts.length > 0 ? ']' : '[]'));
  const bytes = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    bytes.set(part, at);
    at += part.length;
    await pause();
  }
  return bytes;
}

/** The file may come from anybody, and must not bring along that nobody is asked. */
export async function withOwnLevel<File extends ChatFile>(key: string, file: File): Promise<File> {
  const { perm } = file.fields;
  if ((perm !== 'auto' && perm !== 'bypass') || perm === defaultPerm.get()) return file;
  const isOwn = await platform()
    .agent.isOwnLevel(key, perm)
    .catch(() => false);
  return isOwn ? file : { ...file, fields: { ...file.fields, perm: defaultPerm.get() }, foreignLevel: true };
}

/** The last messages of a very large conversation at rest, only to be looked at. Null for any other. */
export async function readChatEnd(key: string): Promise<ChatFile['fields'] | null> {
  const { agent, viaRemote } = platform();
  const stored = viaRemote ? null : await agent.chatEnd(chatPath(key)).catch(() => null);
  const fields = stored && parseChatFile(stored, splitKey(key).chatId)?.fields;
  return fields?.messages.at(-1)?.unfinished ? null : (fields ?? null);
}
