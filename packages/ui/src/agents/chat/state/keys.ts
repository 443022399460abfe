import { newId } from '@lumivane/core/formats';

/** The collection of Zarize's conversations; every other collection is the id of a set. */
export const VIBE = '.vibe';

export const sessionKey = (collection: string, chatId: string): string => `${collection}::${chatId}`;

export function splitKey(key: string): { collection: string; chatId: string } {
  const at = key.indexOf('::');
  return at < 0 ? { collection: key, chatId: '' } : { collection: key.slice(0, at), chatId: key.slice(at + 2) };
}

export const isVibeKey = (key: string): boolean => key.startsWith(`${VIBE}::`);

/** Short enough to be typed on the command line. */
export const newChatId = (): string => newId().slice(0, 8);

export const isChatId = (id: string): boolean => /^[a-zA-Z0-9_-]{1,128}$/.test(id);

/** Library path of the folder with a collection's chat files. */
export const chatFolder = (collection: string): string => `${collection}/.ai/chats`;

export function chatPath(key: string): string {
  const { collection, chatId } = splitKey(key);
  if (!isChatId(chatId)) throw new Error(`Invalid chat id: ${chatId}`);
  return `${chatFolder(collection)}/${chatId}.json`;
}
