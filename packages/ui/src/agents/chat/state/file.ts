import {
  type ChatFile,
  type ChatMessage,
  type ChatSession,
  parseChatFile,
  pickFields,
  SAVED_FIELDS,
} from '@lumivane/ai/chat';
import type { Message } from '@lumivane/ai/messages';
import { tx } from '@lumivane/core/i18n';
import { createPauses } from '../../../kit/platform/index.ts';
import { defaultPerm } from './preferences.ts';
import { chatFolder, chatPath, platform, splitKey, VIBE } from './store.ts';

const SLICE_TIME = 8;

/** What the file holds beside the messages and the history. */
export function shortFields({ messages: _, ...session }: ChatSession): object {
  const queued = session.queued.length > 0 ? session.queued.map(({ promoting: _, ...item }) => item) : undefined;
  return { id: session.chatId, ...pickFields(session, SAVED_FIELDS), queued, ...session.otherFields };
}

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

export async function hasChatFile(key: string): Promise<boolean> {
  const { collection, chatId } = splitKey(key);
  return (await platform().fs.list(chatFolder(collection))).some(({ name }) => name === `${chatId}.json`);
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

/** Null when there is no such file. Throws when there is one that can't be read or is damaged. */
export async function readChatFile(key: string): Promise<ChatFile | null> {
  const path = chatPath(key);
  const bytes = await platform().fs.readBinary(path);
  if (bytes === null && !(await hasChatFile(key))) return null;
  const stored = bytes && parseChatFile(bytes, splitKey(key).chatId);
  if (!stored) throw new Error(tx('这段对话的文件读不出来，已原样保留：{path}', { path }));
  return withOwnLevel(key, stored);
}

/** On a phone: a Zarize conversation at rest. The computer keeps its history for the next turn. Null for any other. */
export async function readChatThere(key: string): Promise<ChatFile | null> {
  const { viaRemote } = platform();
  const { collection, chatId } = splitKey(key);
  if (!viaRemote || collection !== VIBE) return null;
  const file = await viaRemote.openChat(chatId).catch(() => null);
  const stored = file && parseChatFile(new TextEncoder().encode(JSON.stringify(file)), chatId);
  return stored && !stored.fields.messages.at(-1)?.unfinished ? withOwnLevel(key, stored) : null;
}

/** A large conversation at rest, without the history, which need not pass through the page. Null for any other. */
export async function readChatFront(key: string): Promise<ChatFile | null> {
  const stored = await platform()
    .agent.chatFront(chatPath(key))
    .catch(() => null);
  const front = stored && parseChatFile(stored, splitKey(key).chatId);
  // The project before the messages shows that no field stands behind the transcript.
  if (!front?.fields.project || front.fields.messages.at(-1)?.unfinished) return null;
  return withOwnLevel(key, front);
}

/** The last messages of a very large conversation at rest, only to be looked at. Null for any other. */
export async function readChatEnd(key: string): Promise<ChatFile['fields'] | null> {
  const { agent, viaRemote } = platform();
  const stored = viaRemote ? null : await agent.chatEnd(chatPath(key)).catch(() => null);
  const fields = stored && parseChatFile(stored, splitKey(key).chatId)?.fields;
  return fields?.messages.at(-1)?.unfinished ? null : (fields ?? null);
}
