import { tx } from '@lumivane/core/i18n';
import { chatFolder, chatPath, splitKey } from '../model/keys.ts';
import { platform } from '../model/platform.ts';
import { type ChatFile, parseChatFile } from './format.ts';

/** Null when there is no such file. Throws when there is one that can't be read or is damaged. */
export async function readChatFile(key: string): Promise<ChatFile | null> {
  const { collection, chatId } = splitKey(key);
  const { fs } = platform();
  const path = chatPath(key);
  const text = await fs.readText(path);
  if (text === null) {
    const entries = await fs.list(chatFolder(collection));
    if (!entries.some(({ name }) => name === `${chatId}.json`)) return null;
  }
  const stored = text === null ? null : parseChatFile(text, chatId);
  if (!stored) throw new Error(tx('这段对话的文件读不出来，已原样保留：{path}', { path }));
  return stored;
}
