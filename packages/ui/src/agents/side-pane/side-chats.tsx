/*
 * Gives side chats their tab in the pane and a section listing those of a conversation. Titles and
 * the side-chat test ask the session first and fall back on the stored list, which also knows
 * chats whose session isn't loaded. The tab loads its session on mounting, and a click in the
 * section goes through openSideChat.
 */
import { tx } from '@lumivane/core/i18n';
import { MessageSquareText } from 'lucide-react';
import { useEffect } from 'react';
import { openChat, sessionOf, splitKey, VIBE } from '../chat/index.ts';
import { attempt, timeAgo } from '../composer/index.ts';
import { type PaneTabProps, removePaneTab } from '../pane-tabs/index.ts';
import { openSideChat, SideChatView, sideChatsOf, useSideChatList, useVibeStore } from '../zarize/index.ts';
import { PaneRow, PaneSection } from './rows.tsx';

const listed = (key: string) => useSideChatList.getState().find(({ id }) => id === splitKey(key).chatId);

/**
 * An empty session title counts as none here, so the title in the list takes over.
 */
export const sideChatTitle = (key: string): string | undefined => sessionOf(key).title || listed(key)?.title;

/** True, too, while the list of chats has not been read. */
export function isSideChat(key: string): boolean {
  // A loaded session's own flag decides, whatever the list says.
  const { loaded, side } = sessionOf(key);
  return loaded ? side === true : !useVibeStore.getState().chatsLoaded || listed(key) !== undefined;
}

export function SideChatTab({ tab: { id, arg = '' }, chatKey }: PaneTabProps) {
  useEffect(() => {
    if (sessionOf(arg).loaded) return;
    // If the chat can't be opened, the tab removes itself instead of staying behind empty.
    void openChat(VIBE, splitKey(arg).chatId, true).then((opened) => opened || removePaneTab(chatKey, id));
  }, [arg, chatKey, id]);
  return <SideChatView sessionKey={arg} />;
}

export function RecentSideChats({ chatKey }: { chatKey: string }) {
  const entries = sideChatsOf(chatKey, useSideChatList());
  if (entries.length === 0) return null;
  return (
    <PaneSection title={tx('侧边聊天')}>
      {entries.map(({ k, title, updated }) => (
        <PaneRow
          key={k}
          icon={<MessageSquareText size={15} aria-hidden />}
          label={title}
          end={timeAgo(updated, Date.now())}
          onClick={() => void attempt(() => openSideChat(chatKey, k))}
        />
      ))}
    </PaneSection>
  );
}
