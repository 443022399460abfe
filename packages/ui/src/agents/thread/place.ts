import { createContext, useContext, useEffect, useMemo } from 'react';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { splitKey, useSession } from '../chat/index.ts';

export interface WidgetKeeper {
  report(id: string, report: { state?: Record<string, unknown>; h?: number }): void;
  /** A button in a widget wants to say this in the user's name. */
  prompt(id: string, text: string): void;
}

/** Where a message stands: what its paths, pictures and links are resolved against. */
export interface ChatPlace {
  sessionKey: string;
  collection: string;
  /** The project folder. */
  root?: string;
  botId?: string;
  /** Takes what its widgets report, where no conversation of an agent keeps it. */
  widgets?: WidgetKeeper;
  /** The one player of each video, so that drawing a message anew does not restart it. */
  videos?: Map<string, HTMLVideoElement>;
}

export const ChatPlaceContext = createContext<ChatPlace>({ sessionKey: '', collection: '' });

export const useChatPlace = (): ChatPlace => useContext(ChatPlaceContext);

const served = new Map<string, Promise<unknown>>();

/**
 * Resolves when the page may load the files of a project. The main process learns of the folder with a turn or by
 * listing it, and a conversation that was only reopened has had no turn yet.
 */
export function serveProject(root: string | undefined): Promise<unknown> {
  if (!root) return Promise.resolve();
  if (!served.has(root))
    served.set(
      root,
      Promise.resolve(agentBridge()?.listDir?.(root)).catch(() => served.delete(root)),
    );
  return served.get(root)!;
}

export function usePlaceOf(sessionKey: string): ChatPlace {
  const root = useSession(sessionKey, (session) => session.project);
  useEffect(() => void serveProject(root), [root]);
  return useMemo(
    () => ({ sessionKey, collection: splitKey(sessionKey).collection, root, videos: new Map() }),
    [sessionKey, root],
  );
}

/** The conversation whose composer takes the focus as soon as it shows. */
export const useFocusRequest = create<{ key: string | null }>(() => ({ key: null }));
export const focusComposer = (key: string): void => useFocusRequest.setState({ key });

export const agentBridge = () => useAppStore.getState().platform?.agent;

export const isPhonePage = (): boolean => useAppStore.getState().platform?.viaRemote !== undefined;
