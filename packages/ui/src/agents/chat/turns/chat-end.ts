import { create } from 'zustand';
import { type ChatMessage, isVibeKey, readChatEnd, sessionOf, settleMessages } from '../state/index.ts';

export interface ChatEnd {
  sessionKey: string;
  title?: string;
  messages: ChatMessage[];
}

/**
 * The end of a very large conversation, which stands in the place of the open one while all of it is read. It is only
 * looked at: no session holds it, so that nothing can go on from half a conversation or save it.
 */
export const useChatEnd = create<{ shown?: ChatEnd | undefined }>(() => ({}));

export async function showChatEnd(sessionKey: string, isWanted: () => boolean): Promise<void> {
  if (!isVibeKey(sessionKey) || sessionOf(sessionKey).loaded) return;
  const { title, side, messages = [] } = (await readChatEnd(sessionKey)) ?? {};
  // A widget would run, and be gone at once.
  const isPlain = !side && !messages.some(({ transfer, tools }) => transfer || tools.some(({ widget }) => widget));
  if (messages.length > 0 && isPlain && isWanted())
    useChatEnd.setState({ shown: { sessionKey, title, messages: settleMessages(messages) } });
}

export const hideChatEnd = (): void => useChatEnd.setState({ shown: undefined });
