import { useEffect } from 'react';
import { loadLibraryBehind, useAppStore } from '../../frame/app/index.ts';
import { conversationPlaces, registerNavSource } from '../../frame/history/index.ts';
import { ErrorBoundary, wordComposed } from '../../kit/controls/index.ts';
import {
  isHubChat,
  isUnbegun,
  lastVibeChat,
  openChat,
  ownVibeChat,
  restoreVibeChat,
  sessionOf,
  setActiveChat,
  splitKey,
  useChatStore,
  VIBE,
} from '../chat/index.ts';
import { chatPlaces } from '../chat-places/index.ts';
import { useChatLayoutStyle } from '../thread/index.ts';
import { activeChat, blankChat, enterChat } from './actions.ts';
import { ChatDialogs } from './chat-menu.tsx';
import { useVibeStore, useVibeWatchers } from './list/chat-list.ts';
import { watchChatNotices } from './list/end-marks.ts';
import { useHubStatusPolling } from './list/hub-status.ts';
import { useSidebarSearchKey } from './list/search.ts';
import { loadMessages } from './pane/lazy-messages.tsx';
import { installSideChats, isEmptyChat } from './side-chats/side-chats.ts';
import { useVibeSplitStore } from './split/store.ts';
import { VibeSplitView } from './VibeSplitView.tsx';

let installed = false;

/** What goes on when the mode is left again. */
function install(): void {
  if (installed) return;
  installed = true;
  watchChatNotices();
  installSideChats();
  const sessions = () => useChatStore.getState().sessions;
  registerNavSource(
    'zarize',
    conversationPlaces({
      active: () => activeChat() ?? null,
      count: () => Object.keys(sessions()).length,
      has: (key) => key in sessions(),
      isSide: (key) => sessionOf(key).side === true,
      open: (id) => openChat(VIBE, id),
      subscribe: useChatStore.subscribe,
    }),
  );
}

/**
 * Brings back the chats that showed last. One that was not begun keeps its id, and so what was written for it; a pane whose
 * chat is gone or can't be read gets an empty one.
 */
async function restoreChats(): Promise<void> {
  const { panes, focus } = useVibeSplitStore.getState();
  const isThere = async (key: string) => (await openChat(VIBE, splitKey(key).chatId, true)) || (await isUnbegun(key));
  const there = await Promise.all(panes.map(isThere));
  const { project } = ownVibeChat() ?? lastVibeChat.get();
  // All together, or the first one would take for its own what was written in another.
  for (const [at, key] of panes.entries()) if (there[at] && !sessionOf(key).loaded) blankChat(key, { project });
  if (activeChat() === undefined && there[focus]) setActiveChat(VIBE, panes[focus]!);
  await restoreVibeChat();
  // Under a new key: the old one may belong to a file that could not be read.
  useVibeSplitStore.setState((split) => ({
    panes: split.panes.map((key) => (sessionOf(key).loaded ? key : blankChat())),
  }));
}

/** What was begun before the screen first shows. */
let begun: Promise<void> | undefined;

/** Begins to bring back the chats. Resolves when one can show. */
export async function prepareChats(): Promise<void> {
  install();
  begun = restoreChats();
  const shown = Promise.withResolvers<void>();
  const off = useChatStore.subscribe(() => activeChat() !== undefined && shown.resolve());
  await Promise.race([begun, shown.promise]).finally(off);
  // On their way while the first frame is drawn.
  if (!isEmptyChat(sessionOf(activeChat() ?? ''))) loadMessages().catch(() => {});
}

/** The mode's main area: the open chats, and what stands beside the focused one. */
export function ZarizeScreen() {
  const vault = useAppStore((app) => app.vault);
  const active = useChatStore((chats) => chats.active[VIBE]);
  useVibeWatchers();
  useHubStatusPolling(
    active,
    useVibeStore(({ chats }) => chats.some(isHubChat)),
  );
  useSidebarSearchKey();
  useEffect(() => {
    install();
    const enter = () => useAppStore.getState().settingsOpen || enterChat(activeChat());
    if (vault) void (begun ?? restoreChats()).then(wordComposed).then(enter).finally(loadLibraryBehind);
    begun = undefined;
  }, [vault]);
  useEffect(() => void loadMessages().catch(() => {}), []);
  const SidePane = chatPlaces.sidePane?.component;
  return (
    <div className="zarize" style={useChatLayoutStyle()}>
      <VibeSplitView />
      <ErrorBoundary label="Zarize">{active && SidePane && <SidePane sessionKey={active} />}</ErrorBoundary>
      <ChatDialogs />
    </div>
  );
}
