/*
 * Offers the side chats of one main chat in one of two forms. While `sideChatsOf` lists none, it
 * is a plain button that opens an empty side chat or closes the one showing; otherwise it is a
 * menu of the listed ones, with an entry for a new one where that is allowed. Both the stored list
 * and the live sessions feed this choice.
 */
import { tx } from '@lumivane/core/i18n';
import { MessageSquarePlus, MessageSquareText, Plus } from 'lucide-react';
import { IconButton, MenuButton, type MenuItem } from '../../../kit/controls/index.ts';
import { isHubChat, useChatStore, useSession } from '../../chat/index.ts';
import { attempt } from '../../composer/index.ts';
import { closePaneTab, paneOf, shownTabOf, usePaneStore } from '../../pane-tabs/index.ts';
import { isPhonePage } from '../../thread/index.ts';
import { menuAction } from '../chat-menu.tsx';
import { useSideChatList } from '../list/chat-list.ts';
import { canHaveSideChats, openSideChat, sideChatsOf } from './side-chats.ts';

/** Opens a side chat; where the chat has some already, their menu. */
export function SideChatButton({ sessionKey: parent }: { sessionKey: string }) {
  const possible = useSession(parent, canHaveSideChats);
  const listed = useSideChatList();
  // Selects a boolean because `sideChatsOf` builds a new array on each call, which as a selector
  // result would never compare equal.
  const hasSome = useChatStore(({ sessions }) => sideChatsOf(parent, listed, sessions).length > 0);
  const shown = usePaneStore((state) => shownTabOf(paneOf(parent, state)));
  const showing = shown?.kind === 'sideChat';
  // The computer forks a shell's session only for its own windows.
  const mayOpen = useSession(parent, (session) => !(isPhonePage() && isHubChat(session)));
  // A phone page still gets the menu for a hub chat that has side chats, just without the entry
  // for a new one.
  if (!possible || !(hasSome || mayOpen)) return null;
  // A side chat without messages of its own isn't listed, so this toggle stays while a blank one
  // is open.
  if (!hasSome) {
    return (
      <IconButton
        label={tx('侧边聊天')}
        pressed={showing}
        onClick={() => void attempt(() => (showing ? closePaneTab(parent, shown.id) : openSideChat(parent)))}
      >
        <MessageSquarePlus size={16} aria-hidden />
      </IconButton>
    );
  }
  // Reads the stores when called, not at render. The session key overrides the `id` from
  // `menuAction`, which keeps chats with equal titles apart.
  const items = (): MenuItem[] => [
    ...sideChatsOf(parent).map(({ k, title }) => ({
      ...menuAction(title, MessageSquareText, () => openSideChat(parent, k)),
      id: k,
    })),
    ...(mayOpen
      ? [{ separator: true } as const, menuAction(tx('新的侧边聊天'), Plus, () => openSideChat(parent))]
      : []),
  ];
  return (
    <MenuButton label={tx('侧边聊天')} marked={showing} items={items}>
      <MessageSquareText size={16} aria-hidden />
    </MenuButton>
  );
}
