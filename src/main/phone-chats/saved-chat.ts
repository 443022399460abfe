import { constants } from 'node:fs';
import { lstat, open, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { isSession } from './requests.ts';

/** A chat file's fields, as somebody may have written them. */
export interface SavedChat extends Record<string, unknown> {
  messages: unknown[];
}

const hasAny = (list: unknown): boolean => Array.isArray(list) && list.length > 0;

/** Nothing where there is no such file. A link on the way to it may lead to what a phone has put elsewhere. */
export async function savedChat(root: string, id: string): Promise<SavedChat | undefined> {
  let place = await realpath(root);
  try {
    for (const name of ['.vibe', '.ai', 'chats', `${id}.json`]) {
      place = join(place, name);
      if ((await lstat(place)).isSymbolicLink()) throw new Error('Invalid saved conversation path');
    }
    await using file = await open(
      place,
      constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0),
    );
    if (!(await file.stat()).isFile()) throw new Error(tx('无效的对话记录'));
    const chat: unknown = JSON.parse(await file.readFile('utf8'));
    if (!isRecord(chat) || chat.id !== id || !Array.isArray(chat.messages)) throw new Error(tx('无效的对话记录'));
    return chat as SavedChat;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}

/** Whether a phone's message, known by its receipt, stands in the chat or waits in its queue. */
export function holdsMessage(chat: SavedChat | undefined, receipt: string): boolean {
  const { messages = [], queued }: Partial<SavedChat> = chat ?? {};
  return (
    messages.some((message) => isRecord(message) && message.role === 'user' && message.cp === receipt) ||
    (Array.isArray(queued) && queued.some((item) => isRecord(item) && item.id === receipt))
  );
}

/**
 * The shell's session that the chat goes on with. Empty where the shell has said nothing yet: the chat was moved to it, or
 * its first message failed. Nothing where there is none to go on with.
 */
export function sessionOf({ harness, messages }: SavedChat): string | undefined {
  const { session } = isRecord(harness) ? harness : {};
  if (session !== undefined) return isSession(session) ? session : undefined;
  const said = messages.filter(isRecord);
  const isUnanswered =
    said.length > 0 && !said.some(({ role, text, tools }) => role !== 'user' && (text || hasAny(tools)));
  return isUnanswered || said.some(({ transfer }) => transfer) ? '' : undefined;
}
