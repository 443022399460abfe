import { AsyncLocalStorage } from 'node:async_hooks';
import { findLibraryBy } from '@lumivane/core/chat-memory';
import { isRecord } from '@lumivane/core/formats';
import { answerWithin } from '../channels/index.ts';
import type { PageLoad, Roots } from './roots.ts';

const ABOUT_CHATS = /^(agent|chat|corvash):/;

/** The conversation that a request names. */
function chatIn([first]: unknown[]): string | undefined {
  const chat = isRecord(first) ? first.sid : first;
  return typeof chat === 'string' ? chat : undefined;
}

/** A conversation is meant in the library of the page that asks, with all that this sets to work; else in the open one. */
export function keepChatsApart(roots: Pick<Roots, 'of' | 'resolved'>) {
  const work = new AsyncLocalStorage<{ chat: string; library: string }>();
  const inLibraryOf = <Result>(asker: PageLoad, chat: string, run: () => Result): Result =>
    work.run({ chat, library: roots.of(asker) }, run);
  function libraryOf(chat: string): string {
    const now = work.getStore();
    // Whatever serves several conversations may have been started for another one.
    return now?.chat === chat ? now.library : roots.resolved();
  }

  // The bots' host itself ends what those of a library that is left have at work.
  findLibraryBy((chat) => (chat.startsWith('bot:') ? '' : libraryOf(chat)));
  answerWithin((sender, channel, args, answer) => {
    const chat = ABOUT_CHATS.test(channel) ? chatIn(args) : undefined;
    return chat === undefined ? answer() : inLibraryOf(sender, chat, answer);
  });
  return {
    /** For work on a conversation that was begun for that page, whatever library is chosen meanwhile. */
    inLibraryOf,
    /** The folder of the library in which whoever asks means a conversation. */
    libraryOf,
    /** Whether that library has been left. */
    isLeft: (chat: string): boolean => libraryOf(chat) !== roots.resolved(),
  };
}
