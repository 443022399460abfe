import { create } from 'zustand';
import type { ApprovalCard, ChatSession } from './types.ts';

/** How a key without a session reads. */
export const EMPTY_SESSION: ChatSession = { chatId: '', messages: [], queued: [], loaded: false, running: false };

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
