import './zarize.css';

export { showChat, startChat } from './actions.ts';
export { ChatSidebar } from './list/ChatSidebar.tsx';
export { reloadChatList, useVibeStore } from './list/chat-list.ts';
export { watchChatNotices } from './list/end-marks.ts';
export { VibeChatPane } from './pane/VibeChatPane.tsx';
export { SideChatView } from './side-chats/SideChatView.tsx';
export { openSideChat, sideChatsOf } from './side-chats/side-chats.ts';
export { ZarizeScreen } from './ZarizeScreen.tsx';
