import { type ChatMessage, type ChatSession, type ImageData, patchSession, sessionOf } from '../state/index.ts';

/** A list that features add to. Adding gives the function that takes the entry out again. */
function hookList<F>() {
  const entries = new Set<F>();
  const add = (entry: F) => {
    entries.add(entry);
    return () => void entries.delete(entry);
  };
  return [entries, add] as const;
}

/** Calls each hook in turn. One that fails is reported and keeps no other from running. */
export async function runHooks<A extends unknown[]>(hooks: Iterable<(...args: A) => unknown>, ...args: A) {
  for (const hook of [...hooks]) {
    try {
      await hook(...args);
    } catch (error) {
      console.error('[chat]', error);
    }
  }
}

/** Awaited when a turn has ended in this window, before the conversation is saved. */
export const [turnEndHooks, onTurnEnd] = hookList<(key: string, end: { stopped: boolean }) => unknown>();

/** After all that, with the session as the turn has left it. */
export const [turnOverHooks, onTurnOver] = hookList<(key: string, ended: ChatSession) => unknown>();

/** A turn has ended whose message was kept from a shell, and is to go to a local model. */
export const [localRouteHooks, onLocalRoute] =
  hookList<(key: string, held: ChatMessage, images?: ImageData[]) => unknown>();

/** After a conversation was read from its file. */
export const [loadHooks, onChatLoaded] = hookList<(key: string) => unknown>();

/** After a conversation has left the store, with the session as it last was. */
export const [deleteHooks, onChatDeleted] = hookList<(key: string, session: ChatSession) => unknown>();

/** After a rewind or another branch has taken messages away, before the conversation is saved. */
export const [rewindHooks, onChatRewound] = hookList<(key: string) => unknown>();

/** After this window wrote or removed a chat file; the library's change notices tell only of other writers. */
export const [fileHooks, onChatFile] = hookList<(change: { key: string; kind: 'saved' | 'deleted' }) => unknown>();

/** Project files that an agent changed, oldest first; `restored` when a rewind gave them back. */
export const [changedFileHooks, onAgentFiles] =
  hookList<(key: string, paths: string[], restored: boolean) => unknown>();

/** Gives a line that the model gets before a message which opens a turn; the session does not hold that message yet. */
export const [sendContexts, registerSendContext] =
  hookList<(key: string, session: ChatSession) => string | undefined>();

export interface SideChatHost {
  /** Chat ids of a conversation's side chats that have a file. */
  sideChatsOf(parentKey: string): Promise<string[]>;
  /** Shows a side chat beside its parent, which is the active conversation by then. */
  show(parentKey: string, sideKey: string): void;
}

export let sideChatHost: SideChatHost | undefined;

export function setSideChatHost(host: SideChatHost): void {
  sideChatHost = host;
}

const KEPT_PATHS = 300;

/** Records project files that an agent changed, or that a rewind `restored`. The paths come oldest first. */
export function noteChangedFiles(key: string, paths: string[], restored = false): void {
  const { loaded, changed = [] } = sessionOf(key);
  if (!loaded || paths.length === 0) return;
  patchSession(key, { changed: [...new Set([...paths.toReversed(), ...changed])].slice(0, KEPT_PATHS) });
  void runHooks(changedFileHooks, key, paths, restored);
}
