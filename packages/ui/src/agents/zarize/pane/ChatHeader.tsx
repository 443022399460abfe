/*
 * Builds the bar above a conversation: a title that opens the recent chats, and buttons whose
 * presence depends on the chat's state, the user's rights and the room available. Menu entries
 * come from shared builders, so this code mostly decides what appears and in which order. The
 * title menu reads the chat list from its store, which is asked to reload on each click on the
 * title.
 */
import { tx } from '@lumivane/core/i18n';
import { Check, ChevronDown, Ellipsis, MessageCircle, Pin, SquarePen } from 'lucide-react';
import { useState } from 'react';
import { useAppStore, useMayDo } from '../../../frame/app/index.ts';
import { isNarrow } from '../../../kit/appearance/index.ts';
import { IconButton, MenuButton, type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { sessionOf, useSession } from '../../chat/index.ts';
import { ChatViews } from '../../composer/index.ts';
import { ChatFontSizeButtons, TurnPicker } from '../../thread/index.ts';
import { showChat, startChat } from '../actions.ts';
import { chatMenuItems, menuAction, openFolderItems } from '../chat-menu.tsx';
import { keyOf, reloadChatList, useVibeStore } from '../list/chat-list.ts';
import { recentChats } from '../list/groups.ts';
import { SideChatButton } from '../side-chats/SideChatButton.tsx';
import { SplitMenuButton } from '../split/SplitMenuButton.tsx';
import { BotHandBackButton } from './BotHandBackButton.tsx';

/**
 * Subscribes to the stored chats, so a reload that ends while the menu is open still reaches it.
 */
function RecentChatsMenu({ current, at, onClose }: { current: string; at: DOMRect; onClose: () => void }) {
  const recent = recentChats(useVibeStore((vibe) => vibe.chats));
  const mayWrite = useMayDo('operate');
  const items: MenuItem[] = recent.map((chat) => {
    // The check mark of the current chat hides its pin: one icon has to serve for both.
    const icon = keyOf(chat) === current ? Check : chat.pinned ? Pin : MessageCircle;
    // The id follows the spread so that it replaces any that `menuAction` sets. Titles may repeat,
    // above all the default one; chat ids tell the rows apart.
    return { ...menuAction(chat.title || tx('新聊天'), icon, () => showChat(chat.id)), id: chat.id };
  });
  // The line is drawn only between two parts that both exist, so neither an empty list nor a
  // read-only user gets a stray one.
  if (items.length > 0 && mayWrite) items.push({ separator: true });
  if (mayWrite) items.push(menuAction(tx('新聊天'), SquarePen, () => startChat(null)));
  // Keeps 300 px free to the right of the menu's left edge, but never starts left of 8. In a
  // window 1000 wide a title at 900 opens its menu at 700; in one 280 wide the limit would be -20,
  // so 8 wins.
  const x = Math.max(8, Math.min(at.left, window.innerWidth - 300));
  return <PopupMenu x={x} y={at.bottom + 4} className="chat-title-menu" items={items} onClose={onClose} />;
}

export function ChatTitleMenu({ sessionKey, title }: { sessionKey: string; title: string }) {
  // Both the anchor and the open flag: `null` means closed, a rectangle means open below the
  // button as it stood at the click.
  const [at, setAt] = useState<DOMRect | null>(null);
  return (
    <>
      <button
        type="button"
        className="vp-title"
        title={title}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        onClick={(event) => {
          // The menu opens at once with the chats already known; the reload is not waited for.
          setAt(event.currentTarget.getBoundingClientRect());
          void reloadChatList();
        }}
      >
        <span>{title}</span>
        <ChevronDown size={14} aria-hidden />
      </button>
      {at && <RecentChatsMenu current={sessionKey} at={at} onClose={() => setAt(null)} />}
    </>
  );
}

/** In a narrow window a long chat takes much scrolling, so its menu leads to each turn. */
const headerMenuItems = (key: string): MenuItem[] => [
  ...(isNarrow() ? [{ render: (close: () => void) => <TurnPicker sessionKey={key} close={close} /> }] : []),
  ...chatMenuItems(key, sessionOf(key)),
  { separator: true },
  {
    // Takes no `close`, unlike the turn picker above, so the size buttons are given no means to
    // shut the menu and several steps can be tried in a row.
    render: () => (
      <div className="menu-heading">
        {tx('字号')}
        <ChatFontSizeButtons />
      </div>
    ),
  },
];

/** `splitOk` tells whether the chat area has room for several chats. */
export function ChatHeader({ sessionKey, splitOk }: { sessionKey: string; splitOk: boolean }) {
  const title = useSession(sessionKey, (session) => session.title) || tx('新聊天');
  // Reduced to a yes or no, because the header cares only whether there are messages, not how
  // many. New chat, open folder and the chat menu stay away until then.
  const begun = useSession(sessionKey, (session) => session.messages.length > 0);
  const archived = useSession(sessionKey, (session) => session.archived);
  const project = useSession(sessionKey, (session) => session.project);
  const sidebarOpen = useAppStore((app) => app.sidebarOpen);
  // Guards the new-chat button here; the title menu asks for the same right itself.
  const mayWrite = useMayDo('operate');
  return (
    <header className="vp-head">
      <ChatTitleMenu sessionKey={sessionKey} title={title} />
      {archived && <small>{tx('已归档')}</small>}
      <div className="vp-buttons">
        <BotHandBackButton sessionKey={sessionKey} />
        {begun && !sidebarOpen && mayWrite && (
          <IconButton label={tx('新聊天')} onClick={() => startChat()}>
            <SquarePen size={16} aria-hidden />
          </IconButton>
        )}
        {/* Where a model tells people to find what it has made. */}
        {begun &&
          openFolderItems(project).map(({ id, label, icon, run }) => (
            <IconButton key={id} label={label} onClick={run}>
              {icon}
            </IconButton>
          ))}
        <SideChatButton sessionKey={sessionKey} />
        {splitOk && <SplitMenuButton />}
        {begun && (
          <MenuButton label={tx('对话菜单')} items={() => headerMenuItems(sessionKey)}>
            <Ellipsis size={16} aria-hidden />
          </MenuButton>
        )}
        <ChatViews place="header" sessionKey={sessionKey} />
      </div>
    </header>
  );
}
