import { createContext, useContext, useMemo } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { splitKey, useSession } from '../chat/index.ts';

/** Where a message stands: what its paths, pictures and links are resolved against. */
export interface ChatPlace {
  sessionKey: string;
  collection: string;
  /** The project folder. */
  root?: string;
  botId?: string;
  /** The one player of each video, so that drawing a message anew does not restart it. */
  videos?: Map<string, HTMLVideoElement>;
}

export const ChatPlaceContext = createContext<ChatPlace>({ sessionKey: '', collection: '' });

export const useChatPlace = (): ChatPlace => useContext(ChatPlaceContext);

export function usePlaceOf(sessionKey: string): ChatPlace {
  const root = useSession(sessionKey, (session) => session.project);
  return useMemo(
    () => ({ sessionKey, collection: splitKey(sessionKey).collection, root, videos: new Map() }),
    [sessionKey, root],
  );
}

export const agentBridge = () => useAppStore.getState().platform?.agent;

export const isPhonePage = (): boolean => useAppStore.getState().platform?.viaRemote !== undefined;

export const isPhoneShell = (): boolean => useAppStore.getState().platform?.shell === 'mobile';
