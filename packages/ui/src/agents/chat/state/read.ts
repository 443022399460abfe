import { tx } from '@lumivane/core/i18n';
import { type ChatFile, parseChatFile } from './format.ts';
import { chatFolder, chatPath, splitKey } from './keys.ts';
import { platform } from './platform.ts';

export async function hasChatFile(key: string): Promise<boolean> {
  const { collection, chatId } = splitKey(key);
  return (await platform().fs.list(chatFolder(collection))).some(({ name }) => name === `${chatId}.json`);
}

/** Null when there is no such file. Throws when there is one that can't be read or is damaged. */
export async function readChatFile(key: string): Promise<ChatFile | null> {
  const path = chatPath(key);
  const bytes = await platform().fs.readBinary(path);
  if (bytes === null && !(await hasChatFile(key))) return null;
  const stored = bytes && parseChatFile(bytes, splitKey(key).chatId);
  if (!stored) throw new Error(tx('这段对话的文件读不出来，已原样保留：{path}', { path }));
  return stored;
}

/** A large conversation at rest, without the history, which need not pass through the page. Null for any other. */
export async function readChatFront(key: string): Promise<(ChatFile & { version: string }) | null> {
  const stored = await platform()
    .agent.chatFront(chatPath(key))
    .catch(() => null);
  const front = stored && parseChatFile(stored, splitKey(key).chatId);
  // The project before the messages shows that no field stands behind the transcript.
  if (!front?.fields.project || front.fields.messages.at(-1)?.unfinished) return null;
  return { ...front, version: stored!.version };
}
