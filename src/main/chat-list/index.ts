import type { ChatHead } from '@lumivane/core/channels';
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

export const readFront = async (file: string) => (await import('./front.ts')).readFront(file);

export const readChatHeads = async (files: string[]): Promise<(ChatHead | 'damaged' | null)[]> =>
  (await import('./heads.ts')).readChatHeads(files);

/** Lets a page list and show conversations without their transcripts passing through it. */
export function registerChatList(): void {
  handle('chat:end', async (sender, path) => (await import('./end.ts')).readChatEnd(resolveInVault(path, sender)));
  handle('chat:heads', async (sender, paths) => {
    const files = paths.map((path) => resolveInVault(path, sender));
    return readChatHeads(files);
  });
}
