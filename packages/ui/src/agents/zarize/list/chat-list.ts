import type { VaultFS } from '@lumivane/core/library';
import { useEffect } from 'react';
import { create } from 'zustand';
import { onFilesChanged, useAppStore } from '../../../frame/app/index.ts';
import { preference } from '../../../kit/preferences/index.ts';
import {
  type ChatSession,
  isVibeKey,
  onChatFile,
  patchSession,
  sessionKey,
  sessionOf,
  useChatStore,
  VIBE,
} from '../../chat/index.ts';
import { PROJECTS_FILE, type Project, readProjects } from './projects.ts';
import { CHATS, type ChatEntry, type ChatIndex, entryOf, readChatIndex } from './reader.ts';

interface VibeState {
  /** The normal chats, newest first. */
  chats: ChatEntry[];
  chatsLoaded: boolean;
  projects: Project[];
}

export const useVibeStore = create<VibeState>(() => ({ chats: [], chatsLoaded: false, projects: [] }));
/** The side chats whose main chat exists, newest first. */
export const useSideChatList = create<ChatEntry[]>(() => []);

export const keyOf = ({ id }: { id: string }): string => sessionKey(VIBE, id);

const isIndex = (stored: unknown): stored is ChatIndex =>
  typeof stored === 'object' &&
  stored !== null &&
  Object.values(stored).every((each) => typeof each?.entry?.title === 'string');

/** Outlives the page, so that a start reads only the files that have changed meanwhile. */
const chatIndex = preference<ChatIndex>('zarize-chat-index', {}, (stored) => (isIndex(stored) ? stored : undefined));
/** A window on another library may replace the stored index at any time. */
const indexes = new WeakMap<object, ChatIndex>();
const justSaved = new Map<string, ChatEntry>();

const sessionEntry = (session: ChatSession) =>
  entryOf(session.chatId, { ...session, opening: session.messages[0]?.text });

/** Conversations whose file is not written yet, or could not be. */
function unsavedChats(index: ChatIndex): ChatEntry[] {
  return Object.entries(useChatStore.getState().sessions).flatMap(([key, session]) => {
    const { chatId, loaded, created, messages } = session;
    if (!isVibeKey(key) || !loaded || created || messages.length === 0 || index[chatId]) return [];
    const entry = sessionEntry(session);
    return { ...entry, title: entry.title || (entry.opening ?? ''), updated: new Date().toISOString() };
  });
}

/** Changes the file itself, not through a save: the chat keeps its time and need not be loaded. */
async function rewriteAsNormal(fs: VaultFS, orphan: ChatEntry): Promise<void> {
  const key = keyOf(orphan);
  if (sessionOf(key).loaded) patchSession(key, { side: undefined, parent: undefined, sideBase: undefined });
  const path = `${CHATS}/${orphan.id}.json`;
  const text = await fs.readText(path);
  if (text === null) return;
  const { side: _side, parent: _parent, sideBase: _base, ...normal } = JSON.parse(text);
  await fs.writeText(path, `${JSON.stringify(normal)}\n`, text);
}

const sameSideChats = (a: ChatEntry[], b: ChatEntry[]) =>
  a.length === b.length &&
  a.every(({ id, title, updated }, at) => id === b[at]!.id && title === b[at]!.title && updated === b[at]!.updated);

async function readList(): Promise<void> {
  const { vault, platform } = useAppStore.getState();
  if (!vault || !platform?.agent) return;
  const files = { list: (folder: string) => vault.fs.list(folder, { times: true }), heads: platform.agent.chatHeads };
  const saved = new Map(justSaved);
  justSaved.clear();
  const known = indexes.get(vault) ?? chatIndex.get();
  const index = await readChatIndex(files, known, saved);
  indexes.set(vault, index);
  if (useAppStore.getState().vault !== vault) return;

  const entries = [...Object.values(index).map(({ entry }) => entry), ...unsavedChats(index)];
  entries.sort((a, b) => (a.updated < b.updated ? 1 : a.updated > b.updated ? -1 : 0));
  const normal = new Set(entries.filter(({ side }) => !side).map(keyOf));
  const sides = new Set(entries.filter(({ side, parent }) => side && parent !== undefined && normal.has(parent)));
  const listed = entries.filter((entry) => !sides.has(entry));

  if (!sameSideChats([...sides], useSideChatList.getState())) useSideChatList.setState([...sides], true);
  useVibeStore.setState({
    chats: listed.map((entry) => (entry.side ? { ...entry, side: undefined, parent: undefined } : entry)),
    chatsLoaded: true,
  });
  if (index !== known) chatIndex.set(index);
  await Promise.allSettled(listed.filter(({ side }) => side).map((orphan) => rewriteAsNormal(vault.fs, orphan)));
}

let reading: Promise<void> = Promise.resolve();
let waiting: Promise<void> | null = null;

/** One read at a time, and at most one more waits. A failure leaves the list as it was. */
export function reloadChatList(): Promise<void> {
  waiting ??= reading.then(() => {
    waiting = null;
    return readList().catch((error) => console.warn('[zarize]', error));
  });
  reading = waiting;
  return waiting;
}

export async function reloadProjects(): Promise<void> {
  const { vault } = useAppStore.getState();
  const projects = vault ? await readProjects(vault.fs) : [];
  if (useAppStore.getState().vault === vault) useVibeStore.setState({ projects });
}

const QUIET = 150;

/** Leaves out what messages say, so that a streaming answer changes nothing. */
const summaryOfSessions = (): string =>
  Object.entries(useChatStore.getState().sessions)
    .filter(([key]) => isVibeKey(key))
    .map(([key, { title, running, messages, project }]) => [key, title, running, messages.length > 0, project].join())
    .join('\n');

/** Keeps the chat list and the projects fresh. Gives the function that ends this. */
export function watchChatList(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let summary = summaryOfSessions();
  const ends = [
    onFilesChanged(
      (path) => path === PROJECTS_FILE || path.startsWith(`${CHATS}/`) || `${CHATS}/`.startsWith(`${path}/`),
      (paths) => {
        for (const id of justSaved.keys()) if (paths.includes(`${CHATS}/${id}.json`)) justSaved.delete(id);
        if (paths.some((path) => !path.startsWith(CHATS))) void reloadProjects();
        void reloadChatList();
      },
    ),
    onChatFile(({ key, kind }) => {
      if (!isVibeKey(key)) return;
      const session = sessionOf(key);
      // A conversation that was set aside is on the disk only.
      if (kind === 'saved' && session.loaded) justSaved.set(session.chatId, sessionEntry(session));
      void reloadChatList();
    }),
    useChatStore.subscribe(() => {
      const now = summaryOfSessions();
      if (now === summary) return;
      summary = now;
      clearTimeout(timer);
      timer = setTimeout(reloadChatList, QUIET);
    }),
    () => clearTimeout(timer),
  ];
  void reloadProjects();
  void reloadChatList();
  return () => {
    for (const end of ends) end();
  };
}

export function useVibeWatchers(): void {
  const vault = useAppStore((app) => app.vault);
  useEffect(() => (vault ? watchChatList() : undefined), [vault]);
}
