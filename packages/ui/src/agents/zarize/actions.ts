import { tx } from '@lumivane/core/i18n';
import { isQuickFolder } from '@lumivane/core/projects';
import { exporting, fileNameOf, saveBytes, useAppStore } from '../../frame/app/index.ts';
import { isNarrow } from '../../kit/appearance/index.ts';
import { endTypingAhead, typeAhead, wordComposed } from '../../kit/controls/index.ts';
import {
  type ChatSession,
  defaultPerm,
  deleteChat,
  isHubChat,
  newChatId,
  newVibeChat,
  openChat,
  patchSession,
  sessionKey,
  sessionOf,
  setActiveChat,
  setChatOptions,
  splitKey,
  useChatStore,
  VIBE,
} from '../chat/index.ts';
import { draftOf, dropDraft, focusComposer, isBlank, removeChatPictures } from '../composer/index.ts';
import { paneOf } from '../pane-tabs/index.ts';
import { askForComputerFolder } from './computer-folders.ts';
import { keyOf, reloadChatList, reloadProjects, useSideChatList, useVibeStore } from './list/chat-list.ts';
import { addProject, chosenProject, removeProject } from './list/projects.ts';
import { messageParts } from './pane/lazy-messages.tsx';

const app = useAppStore.getState;
export const activeChat = (): string | undefined => useChatStore.getState().active[VIBE];

/** Gets ready for typing, without a phone's keyboard jumping up. */
export function enterChat(key: string | undefined): void {
  if (isNarrow()) app().patch({ sidebarOpen: false });
  if (key && app().platform?.shell !== 'mobile') focusComposer(key);
}

let latest: string | undefined;

export async function showChat(chatId: string): Promise<void> {
  latest = chatId;
  typeAhead('message');
  const isThere = await openChat(VIBE, chatId);
  await wordComposed();
  // The chat that was asked for since then gets the focus, and what is being typed.
  if (latest !== chatId) return;
  if (isThere) enterChat(activeChat());
  else endTypingAhead();
}

/**
 * Shows an empty chat in a project: with null in none, by default in that of the open chat. One that was left with
 * unsent text, or with tabs beside it such as a terminal, comes back, since no list leads to it.
 */
export function startChat(project?: string | null): void {
  const target = project === undefined ? chosenProject(sessionOf(activeChat() ?? '')) : (project ?? undefined);
  const [begun] =
    Object.entries(useChatStore.getState().sessions).find(
      ([key, session]) =>
        splitKey(key).collection === VIBE &&
        !session.side &&
        session.messages.length === 0 &&
        chosenProject(session) === target &&
        (!isBlank(draftOf(key)) || paneOf(key).tabs.some(({ kind }) => kind !== 'new')),
    ) ?? [];
  if (begun) setActiveChat(VIBE, begun);
  enterChat(begun ?? newVibeChat(target ?? null));
}

/** An empty chat with the options of another, by default the open one, which does not become the active one. */
export function blankChat(
  key = sessionKey(VIBE, newChatId()),
  like: Partial<ChatSession> = sessionOf(activeChat() ?? ''),
): string {
  const { model, effort, vibeMode } = like;
  patchSession(key, { loaded: true, project: chosenProject(like), model, effort, vibeMode, perm: defaultPerm.get() });
  return key;
}

/** Asks for a folder and adds it to the projects. */
export async function chooseProjectFolder(): Promise<string | null> {
  const { platform, vault } = app();
  if (platform!.viaRemote && platform!.viaRemote.perm !== 'approve')
    throw new Error(tx('这台设备只能用已有的项目；新的文件夹要在电脑上选，或由「能审批」的设备选'));
  const path = await (platform!.viaRemote ? askForComputerFolder() : platform!.agent!.chooseFolder());
  if (!path || !vault) return null;
  await addProject(vault.fs, path);
  await reloadProjects();
  return path;
}

export async function chooseFolderFor(key: string): Promise<void> {
  const { viaRemote } = app().platform!;
  // A shell may work wherever its phone has looked. The list of projects opens a folder to everybody.
  const isOwnPlace = viaRemote && viaRemote.perm !== 'approve' && isHubChat(sessionOf(key));
  const project = await (isOwnPlace ? askForComputerFolder() : chooseProjectFolder());
  if (project) await setChatOptions(key, { project });
  focusComposer(key);
}

export async function forgetProject(path: string): Promise<void> {
  await removeProject(app().vault!.fs, path);
  await reloadProjects();
}

export const openFolder = (path: string): Promise<void> => app().platform!.agent!.openFolder(path);

/** The folder that was made for this chat and that no other chat works in. */
export function ownFolderOf(key: string): string | undefined {
  const { chats } = useVibeStore.getState();
  const project = chats.find((chat) => keyOf(chat) === key)?.project;
  const shared = chats.some((chat) => chat.project === project && keyOf(chat) !== key);
  return project && isQuickFolder(project) && !shared ? project : undefined;
}

/** Deletes a chat with its side chats, its pictures and a folder that was made for it. */
export async function removeChat(key: string): Promise<void> {
  await reloadChatList();
  const folder = ownFolderOf(key);
  const sides = useSideChatList.getState().filter(({ parent }) => parent === key);
  const wasOpen = activeChat() === key;
  const project = chosenProject(sessionOf(key));
  await deleteChat(VIBE, splitKey(key).chatId);
  if (wasOpen) enterChat(newVibeChat(project ?? null));
  for (const gone of [key, ...sides.map(keyOf)]) {
    dropDraft(gone);
    await removeChatPictures(gone);
  }
  // A folder of another computer is refused, and stays.
  if (folder) await app().platform!.agent!.trashQuick(folder).catch(console.warn);
  await reloadChatList();
}

export const exportChat = (key: string): Promise<void> =>
  exporting(async () => {
    if (!(await openChat(VIBE, splitKey(key).chatId, true))) return;
    const session = sessionOf(key);
    const title = session.title || tx('新聊天');
    const { transcriptMarkdown } = await messageParts();
    const markdown = transcriptMarkdown(title, session.messages, chosenProject(session));
    await saveBytes(`${fileNameOf(title)}.md`, new TextEncoder().encode(markdown));
  });
