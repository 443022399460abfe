import { type ChatFile, parseChatFile } from '@lumivane/ai/chat';
import { shortFields } from './file.ts';
import { sessionOf, splitKey } from './store.ts';

// Between a first message and the first save only this window knows the conversation, and it may be reloaded.

const PREFIX = 'kq:begun:';

/** Keeps a conversation that has no file yet for this window's next page. */
export function keepBeginning(key: string): void {
  const session = sessionOf(key);
  try {
    sessionStorage.setItem(PREFIX + key, JSON.stringify({ ...shortFields(session), messages: session.messages }));
  } catch {
    // Without room for it, it lives as long as the page.
  }
}

export const dropBeginning = (key: string): void => sessionStorage.removeItem(PREFIX + key);

/** The id of such a conversation of a collection. */
export const begunChatIn = (collection: string): string | undefined =>
  Object.keys(sessionStorage)
    .filter((name) => name.startsWith(PREFIX))
    .map((name) => splitKey(name.slice(PREFIX.length)))
    .find((key) => key.collection === collection)?.chatId;

/** What an earlier page has kept, in the form of the file that it could not write any more. */
export function beginningOf(key: string): ChatFile | null {
  const kept = sessionStorage.getItem(PREFIX + key);
  return kept ? parseChatFile(new TextEncoder().encode(kept), splitKey(key).chatId) : null;
}
