import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ChatHead } from '@lumivane/core/channels';
import { handle } from '../channels/index.ts';
import { libraryOf, resolveInVault } from '../library/index.ts';

/** Where a conversation's file lies in the library. */
export function chatFileOf(sid: string): string {
  const [, collection, id] = /^(.+?)::([\w-]{1,128})$/.exec(sid) ?? [];
  if (!id) throw new Error(`Invalid chat id: ${sid}`);
  return `${collection}/.ai/chats/${id}.json`;
}

/** All that its file holds; empty where there is none. */
export function chatText(sid: string, library = libraryOf(sid)): string {
  try {
    return readFileSync(join(library, chatFileOf(sid)), 'utf8');
  } catch {
    return '';
  }
}

/** What its messages have under this name: their own ids, or those of their checkpoints on an outside shell. */
export const idsIn = (sid: string, name: 'cp' | 'kvrCp'): ReadonlySet<string> =>
  new Set(Array.from(chatText(sid).matchAll(new RegExp(`"${name}":\\s*"([^"]+)"`, 'g')), ([, id]) => id!));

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
