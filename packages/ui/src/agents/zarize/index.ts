import '../chat-frame/index.ts';

export { activeChat, chooseProjectFolder, forgetProject, showChat, startChat } from './actions.ts';
export { ChatDialogs, chatMenuItems } from './chat-menu.tsx';
export { ChatSidebar } from './list/ChatSidebar.tsx';
export { keyOf, reloadChatList, reloadProjects, useSideChatList, useVibeStore } from './list/chat-list.ts';
export { watchChatNotices } from './list/end-marks.ts';
export { useMissingFolders } from './list/folder-facts.ts';
export { groupChats } from './list/groups.ts';
export { type PaletteIntent, useProjectPalette } from './list/new-chat.ts';
export { addProject, chosenProject, markCloning, type Project } from './list/projects.ts';
export { ChatTitleMenu } from './pane/ChatHeader.tsx';
export { loadMessages } from './pane/lazy-messages.tsx';
export { folderOf } from './pane/send.ts';
export { VibeChatPane } from './pane/VibeChatPane.tsx';
export { SideChatView } from './SideChatView.tsx';
export { useAnswer } from './settings/use-answer.ts';
export { canHaveSideChats, closeSideChat, openSideChat, sideChatsOf } from './side-chats/side-chats.ts';
export { prepareChats, ZarizeScreen } from './ZarizeScreen.tsx';
