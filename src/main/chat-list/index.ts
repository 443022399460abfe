import type { ChatHead, ChatToSave } from '@lumivane/core/channels';
import { handle } from '../channels/index.ts';
import { resolveInVault } from '../library/index.ts';

/** Where a conversation's file lies in the library. */
export function chatFileOf(sid: string): string {
  const [, collection, id] = /^(.+?)::([\w-]{1,128})$/.exec(sid) ?? [];
  if (!id) throw new Error(`Invalid chat id: ${sid}`);
  return `${collection}/.ai/chats/${id}.json`;
}

export const readChatTranscript = async (file: string): Promise<unknown[]> =>
  (await import('./front.ts')).readChatTranscript(file);

/**
 * The new content of a chat file. Without a `history` the one in the file stays. Null where the file is not of the
 * version that the chat goes on from.
 */
export const composeChatFile = async (
  file: string,
  chat: ChatToSave,
  history: Uint8Array[] | null | undefined,
): Promise<Uint8Array[] | null> => (await import('./compose.ts')).composeChatFile(file, chat, history);

export const readChatHeads = async (files: string[]): Promise<(ChatHead | 'damaged' | null)[]> =>
  (await import('./heads.ts')).readChatHeads(files);

/** Lets a page list and show conversations without their transcripts passing through it. */
export function registerChatList(): void {
  handle('chat:front', async (sender, path) =>
    (await import('./front.ts')).readChatFront(resolveInVault(path, sender)),
  );
  handle('chat:end', async (sender, path) => (await import('./end.ts')).readChatEnd(resolveInVault(path, sender)));
  handle('chat:heads', async (sender, paths) => {
    const files = paths.map((path) => resolveInVault(path, sender));
    return readChatHeads(files);
  });
}
