import type { ApprovalCard, ChatSession } from '@lumivane/ai/chat';
import type { Harness } from '@lumivane/core/channels';
import { newId } from '@lumivane/core/formats';
import { create } from 'zustand';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';

/** The collection of Zarize's conversations; every other collection is the id of a set. */
export const VIBE = '.vibe';

export const sessionKey = (collection: string, chatId: string): string => `${collection}::${chatId}`;

export function splitKey(key: string): { collection: string; chatId: string } {
  const at = key.indexOf('::');
  return at < 0 ? { collection: key, chatId: '' } : { collection: key.slice(0, at), chatId: key.slice(at + 2) };
}

export const isVibeKey = (key: string): boolean => key.startsWith(`${VIBE}::`);

/** Short enough to be typed on the command line. */
export const newChatId = (): string => newId().slice(0, 8);

export const isChatId = (id: string): boolean => /^[a-zA-Z0-9_-]{1,128}$/.test(id);

/** Library path of the folder with a collection's chat files. */
export const chatFolder = (collection: string): string => `${collection}/.ai/chats`;

export function chatPath(key: string): string {
  const { collection, chatId } = splitKey(key);
  if (!isChatId(chatId)) throw new Error(`Invalid chat id: ${chatId}`);
  return `${chatFolder(collection)}/${chatId}.json`;
}

/** How a key without a session reads. */
export const EMPTY_SESSION: ChatSession = { chatId: '', messages: [], queued: [], loaded: false, running: false };

/** The same shell and options, for another conversation. */
export const freshHarness = (harness?: Harness): Harness | undefined => harness && { ...harness, session: undefined };

interface ChatState {
  sessions: Record<string, ChatSession>;
  /** Collection to the key of the conversation that is shown for it. */
  active: Record<string, string>;
  /** Creates the session when the key is new. Neither saves nor tells the main process: `setChatOptions` does. */
  patchSession(key: string, patch: Partial<ChatSession>): void;
}

export const useChatStore = create<ChatState>((set) => ({
  sessions: {},
  active: {},
  patchSession: (key, patch) =>
    set(({ sessions }) => {
      const before = sessions[key] ?? { ...EMPTY_SESSION, chatId: key.slice(key.indexOf('::') + 2) };
      return { sessions: { ...sessions, [key]: { ...before, ...patch } } };
    }),
}));

export const sessionOf = (key: string): ChatSession => useChatStore.getState().sessions[key] ?? EMPTY_SESSION;

export const patchSession = (key: string, patch: Partial<ChatSession>): void =>
  useChatStore.getState().patchSession(key, patch);

/** Follows one part of a session. Select narrowly: the session itself changes with every piece of an answer. */
export const useSession = <T>(key: string, select: (session: ChatSession) => T): T =>
  useChatStore((state) => select(state.sessions[key] ?? EMPTY_SESSION));

export const setActiveChat = (collection: string, key: string): void =>
  useChatStore.setState(({ active }) => ({ active: { ...active, [collection]: key } }));

export interface WaitingCard {
  /** Session key. */
  k: string;
  card: ApprovalCard;
}

/** By session key, what each loop repeats, also of conversations that are not in memory. */
export const useLoops = create<Record<string, string>>(() => ({}));

/** The cards that wait in any conversation, oldest first; `seen` marks those that show in their own thread. */
export const useApprovalList = create<{ list: WaitingCard[]; seen: Record<number, boolean> }>(() => ({
  list: [],
  seen: {},
}));

export function markCardSeen(id: number, visible: boolean): void {
  const { seen } = useApprovalList.getState();
  if (Boolean(seen[id]) === visible) return;
  const { [id]: _, ...others } = seen;
  useApprovalList.setState({ seen: visible ? { ...others, [id]: true } : others });
}

/** A turn that this page has asked for. */
export interface Turn {
  stopped: boolean;
  /** Between `done` and the end of the save. */
  ending: boolean;
  ended: PromiseWithResolvers<void>;
}

export const turns = new Map<string, Turn>();

export const newTurn = (): Turn => ({ stopped: false, ending: false, ended: Promise.withResolvers() });

export function beginTurn(key: string): Turn {
  const turn = newTurn();
  // Its end may still be on the way here.
  turns.get(key)?.ended.resolve();
  turns.set(key, turn);
  return turn;
}

/** The turn that runs for this window, unless it is ending. */
export function liveTurn(key: string): Turn | undefined {
  const turn = turns.get(key);
  return turn?.ending ? undefined : turn;
}

/** Conversations exist only on a page whose platform has agents. */
export const platform = () => useAppStore.getState().platform as Platform & Required<Pick<Platform, 'agent'>>;

export const toast = (text: string): void => useAppStore.getState().showToast(text);

export const toastError = (error: unknown): void => toast(cleanErrorText(error));
