import './zarize.css';

export { showChat, startChat } from './actions.ts';
export { ChatSidebar } from './list/ChatSidebar.tsx';
export { reloadChatList, useSideChatList, useVibeStore } from './list/chat-list.ts';
export { watchChatNotices } from './list/end-marks.ts';
export { chosenProject, folderName, type Project } from './list/projects.ts';
export { MenuButton } from './MenuButton.tsx';
export { folderOf } from './pane/send.ts';
export { VibeChatPane } from './pane/VibeChatPane.tsx';
export { SideChatView } from './side-chats/SideChatView.tsx';
export { canHaveSideChats, closeSideChat, openSideChat, sideChatsOf } from './side-chats/side-chats.ts';
export { ZarizeScreen } from './ZarizeScreen.tsx';
